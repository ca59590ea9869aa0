import { create } from 'zustand'

interface ShellState {
  /** Whether a vault is there is known only after the start. */
  vault: 'starting' | 'known' | 'missing'
  /** Folders whose content the tree shows. */
  expanded: ReadonlySet<string>
}

export const useShell = create<ShellState>(() => ({
  vault: 'starting',
  expanded: new Set(),
}))

export const setExpanded = (path: string, open: boolean) =>
  useShell.setState((state) => {
    if (state.expanded.has(path) === open) return state
    const expanded = new Set(state.expanded)
    if (open) expanded.add(path)
    else expanded.delete(path)
    return { expanded }
  })
