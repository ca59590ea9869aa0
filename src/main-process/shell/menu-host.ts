import type { BridgeMenuItem } from '#shared/channels/protocol.ts'
import type { Page } from '../channels/index.ts'
import type { MenuItem } from './menu-template.ts'

/**
 * Menus are drawn by the page, where the pointer is and in the look of the window; what an item does stays here.
 * The page answers with the item's place, since functions do not travel.
 */
export function createMenuHost() {
  /** The items of each page's last menu: an answer to an older one comes too late. */
  const open = new WeakMap<Page, Map<string, MenuItem>>()
  /** The menu bar is the same for all, and its items can be chosen again and again. */
  let bar = new Map<string, MenuItem>()
  let choosing: Page | null = null

  function describe(items: MenuItem[], known: Map<string, MenuItem>, prefix = ''): BridgeMenuItem[] {
    return items.map((item, at) => {
      const { type, label = '', role, enabled = true, accelerator, submenu } = item
      const id = `${prefix}${at}`
      known.set(id, item)
      return {
        id,
        separator: type === 'separator',
        label,
        role,
        enabled,
        accelerator,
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
    /** The page whose user is choosing an item right now. */
    choosingPage: () => choosing,
    describeApplicationMenu(items: MenuItem[]): BridgeMenuItem[] {
      bar = new Map()
      return describe(items, bar, 'bar.')
    },
  }
}
