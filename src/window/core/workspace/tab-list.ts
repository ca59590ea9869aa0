export type PaneId = 'primary' | 'secondary'

export interface WorkspaceTab {
  id: string
  /** Null for an empty tab and for a guide. */
  path: string | null
  /** The notes it has shown, oldest first. */
  history: string[]
  /** The index of `path` in the history, or -1 if the history is empty. */
  historyIndex: number
  lastAccess: Date
  pane: PaneId
  pinned: boolean
  kind?: 'get-started' | 'markdown-showcase'
}

export const otherPane = (pane: PaneId): PaneId => (pane === 'primary' ? 'secondary' : 'primary')

export const tabsOfPane = (tabs: readonly WorkspaceTab[], pane: PaneId): WorkspaceTab[] =>
  tabs.filter((tab) => tab.pane === pane)

/** Behind the last pinned tab. */
const pinnedBoundary = (tabs: readonly WorkspaceTab[]) => tabs.findLastIndex(({ pinned }) => pinned) + 1

/** A tab that is moved among the pinned ones becomes pinned, and one that leaves them is no longer. */
export function moveTabWithinList(tabs: WorkspaceTab[], from: number, to: number): WorkspaceTab[] {
  const tab = tabs[from]
  if (from === to || !tab || !tabs[to]) return tabs
  const others = tabs.toSpliced(from, 1)
  return others.toSpliced(to, 0, { ...tab, pinned: to < pinnedBoundary(others) })
}

/** Keeps the pinned tabs in front, whatever place is asked for. */
export function insertTabRespectingPins(
  tabs: readonly WorkspaceTab[],
  tab: WorkspaceTab,
  index?: number,
): WorkspaceTab[] {
  const boundary = pinnedBoundary(tabs)
  const wanted = Math.max(0, Math.min(index ?? (tab.pinned ? boundary : tabs.length), tabs.length))
  return tabs.toSpliced(tab.pinned ? Math.min(wanted, boundary) : Math.max(wanted, boundary), 0, tab)
}

export function pickActiveTabId(tabs: readonly WorkspaceTab[], wanted: string | null, index: number): string | null {
  if (tabs.some(({ id }) => id === wanted)) return wanted
  return tabs[Math.max(0, Math.min(index, tabs.length - 1))]?.id ?? null
}
