/** Standard commands, which the page labels and runs itself. */
type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen'
  | 'minimize'
  | 'zoom'
  | 'close'
  | 'about'
  | 'quit'

export interface MenuItem {
  type?: 'separator'
  label?: string
  role?: MenuRole
  enabled?: boolean
  accelerator?: string
  danger?: boolean
  /** A function is called only when the submenu opens, for submenus that take long to create. */
  submenu?: MenuItem[] | (() => Promise<MenuItem[]>)
  click?: () => void
}

export const separator: MenuItem = { type: 'separator' }

/** Leaves out false items, and separators at the beginning, at the end or next to each other. */
export function menu(...items: (MenuItem | false | null | undefined | MenuItem[])[]): MenuItem[] {
  const kept = items.flat().filter((item): item is MenuItem => Boolean(item))
  return kept.filter((item, at) => {
    if (item.type !== 'separator') return true
    const next = kept[at + 1]
    return at > 0 && next !== undefined && next.type !== 'separator'
  })
}
