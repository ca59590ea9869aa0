import { create } from 'zustand'
import type { FileTrouble } from '#shared/files/index.ts'

/** How wide a closed sidebar or right bar is. */
export const CLOSED_COLUMN = 44

export type SidebarSection = 'files' | 'search' | 'bookmarks'

interface ShellState {
  /** Whether there is a vault is known only after the start. */
  isVaultKnown: boolean
  /** A vault whose folder can't be opened. */
  closedVault: { path: string; trouble: FileTrouble } | null
  /** Folders whose content the tree shows. */
  expanded: ReadonlySet<string>
  /** The section that the sidebar shows. */
  section: SidebarSection
  /** Grows each time the sidebar's search is asked for, which gives its field the focus. */
  searchAsked: number
}

export const useShell = create<ShellState>(() => ({
  isVaultKnown: false,
  closedVault: null,
  expanded: new Set(),
  section: 'files',
  searchAsked: 0,
}))

export const showSection = (section: SidebarSection) =>
  useShell.setState((state) => ({ section, searchAsked: state.searchAsked + Number(section === 'search') }))

export const setExpanded = (path: string, open: boolean) =>
  useShell.setState((state) => {
    if (state.expanded.has(path) === open) return state
    const expanded = new Set(state.expanded)
    if (open) expanded.add(path)
    else expanded.delete(path)
    return { expanded }
  })
