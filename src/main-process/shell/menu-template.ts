/** A standard command that the page carries out itself, with its own label. */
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
  /** A function is called once the submenu opens: for one that takes long to put together. */
  submenu?: MenuItem[] | (() => Promise<MenuItem[]>)
  click?: () => void
}

export const separator: MenuItem = { type: 'separator' }

/** Leaves out what a condition made false, and separators that would stand first, last or twice. */
export function menu(...items: (MenuItem | false | null | undefined | MenuItem[])[]): MenuItem[] {
  const kept = items.flat().filter((item): item is MenuItem => Boolean(item))
  return kept.filter((item, at) => {
    if (item.type !== 'separator') return true
    const next = kept[at + 1]
    return at > 0 && next !== undefined && next.type !== 'separator'
  })
}
