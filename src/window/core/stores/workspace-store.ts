import { create } from 'zustand'
import { noTabs, type TabsState } from './tabs.ts'

export interface WorkspaceState {
  tabs: TabsState
  /** Notes whose last text has not reached the disk. */
  unsaved: ReadonlySet<string>
  expanded: ReadonlySet<string>
  sidebarOpen: boolean
  sidebarWidth: number
}

/** What is known before the main process has answered: the window opens as it was left. */
interface Kept {
  vault: string | null
  tabs: TabsState
  expanded: string[]
  sidebarOpen: boolean
  sidebarWidth: number
}

const key = 'yorv.workspace'
const fresh: Kept = { vault: null, tabs: noTabs, expanded: [], sidebarOpen: true, sidebarWidth: 300 }

function readKept(): Kept {
  try {
    return { ...fresh, ...(JSON.parse(localStorage.getItem(key) ?? '{}') as Partial<Kept>) }
  } catch {
    return fresh
  }
}

const kept = typeof localStorage === 'undefined' ? fresh : readKept()

/** The folder that was open when the window was last used. */
export const lastVault = kept.vault

export const useWorkspace = create<WorkspaceState>(() => ({
  tabs: kept.tabs,
  unsaved: new Set(),
  expanded: new Set(kept.expanded),
  sidebarOpen: kept.sidebarOpen,
  sidebarWidth: kept.sidebarWidth,
}))

/** Keeps the arrangement for the next start. */
export function keepWorkspace(vault: () => string | null): () => void {
  let timer = 0
  const write = () => {
    const { tabs, expanded, sidebarOpen, sidebarWidth } = useWorkspace.getState()
    const now: Kept = { vault: vault(), tabs, expanded: [...expanded], sidebarOpen, sidebarWidth }
    localStorage.setItem(key, JSON.stringify(now))
  }
  const remove = useWorkspace.subscribe(() => {
    clearTimeout(timer)
    timer = window.setTimeout(write, 300)
  })
  addEventListener('pagehide', write)
  return () => {
    clearTimeout(timer)
    removeEventListener('pagehide', write)
    remove()
  }
}

export const setTabs = (change: (tabs: TabsState) => TabsState) =>
  useWorkspace.setState((state) => ({ tabs: change(state.tabs) }))

export const setUnsaved = (path: string, unsaved: boolean) =>
  useWorkspace.setState((state) => {
    if (state.unsaved.has(path) === unsaved) return state
    const next = new Set(state.unsaved)
    if (unsaved) next.add(path)
    else next.delete(path)
    return { unsaved: next }
  })

export const setExpanded = (path: string, open: boolean) =>
  useWorkspace.setState((state) => {
    const expanded = new Set(state.expanded)
    if (open) expanded.add(path)
    else expanded.delete(path)
    return { expanded }
  })
