import type { BridgeMenuItem } from '#shared/channels/protocol.ts'
import type { Page } from '../channels/index.ts'
import type { MenuItem } from './menu-template.ts'

/**
 * The page draws menus, but the functions of their items stay in the main process. So the page answers with the id of
 * the chosen item.
 */
export function createMenuHost() {
  /** The items of each page's last menu. A choice from an older menu comes too late and is ignored. */
  const open = new WeakMap<Page, Map<string, MenuItem>>()
  /** All pages share the menu bar, whose items can be chosen any number of times. */
  let bar = new Map<string, MenuItem>()
  let choosing: Page | null = null

  function describe(items: MenuItem[], known: Map<string, MenuItem>, prefix = ''): BridgeMenuItem[] {
    return items.map((item, at) => {
      const { type, label = '', role, enabled = true, accelerator, danger, submenu } = item
      const id = `${prefix}${at}`
      known.set(id, item)
      return {
        id,
        separator: type === 'separator',
        label,
        role,
        enabled,
        accelerator,
        danger,
        ...(typeof submenu === 'function'
          ? { hasLateSubmenu: true }
          : { submenu: submenu && describe(submenu, known, `${id}.`) }),
      }
    })
  }

  return {
    popupMenu(page: Page, items: MenuItem[]) {
      if (!items.length) return
      const known = new Map<string, MenuItem>()
      open.set(page, known)
      page.tellBridge('bridge:menu', describe(items, known))
    },
    async loadSubmenu(page: Page, id: string): Promise<BridgeMenuItem[]> {
      const known = open.get(page)
      const submenu = known?.get(id)?.submenu
      return known && typeof submenu === 'function' ? describe(await submenu(), known, `${id}.`) : []
    },
    chooseMenuItem(page: Page, id: string) {
      const item = bar.get(id) ?? open.get(page)?.get(id)
      if (!bar.has(id)) open.delete(page)
      choosing = page
      item?.click?.()
      choosing = null
    },
    /** The page whose user is choosing an item at this moment. */
    choosingPage: () => choosing,
    describeApplicationMenu(items: MenuItem[]): BridgeMenuItem[] {
      bar = new Map()
      return describe(items, bar, 'bar.')
    },
  }
}
