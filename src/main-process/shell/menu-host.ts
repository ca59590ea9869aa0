import type { BridgeMenuItem } from '#shared/channels/protocol.ts'
import type { Page } from '../channels/index.ts'
import type { MenuItem } from './menu-template.ts'

/**
 * Menus are drawn by the page, where the pointer is and in the look of the window; what an item does stays here.
 * The page answers with the item's place, since functions do not travel.
 */
export function createMenuHost() {
  /** The last menu of each page: an answer to an older one comes too late. */
  const open = new WeakMap<Page, Map<string, () => void>>()
  /** The menu bar is the same for all, and its items can be chosen again and again. */
  let bar = new Map<string, () => void>()
  let choosing: Page | null = null

  function describe(items: MenuItem[], actions: Map<string, () => void>, prefix = ''): BridgeMenuItem[] {
    return items.map(({ type, label = '', role, enabled = true, accelerator, submenu, click }, at) => {
      const id = `${prefix}${at}`
      if (click) actions.set(id, click)
      return {
        id,
        separator: type === 'separator',
        label,
        role,
        enabled,
        accelerator,
        submenu: submenu && describe(submenu, actions, `${id}.`),
      }
    })
  }

  return {
    popupMenu(page: Page, items: MenuItem[]) {
      if (!items.length) return
      const actions = new Map<string, () => void>()
      open.set(page, actions)
      page.tellBridge('bridge:menu', describe(items, actions))
    },
    chooseMenuItem(page: Page, id: string) {
      const action = bar.get(id) ?? open.get(page)?.get(id)
      if (!bar.has(id)) open.delete(page)
      choosing = page
      action?.()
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
