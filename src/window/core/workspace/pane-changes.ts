import { isKanbanBoardPath } from '#shared/markdown/index.ts'
import {
  activateInPane,
  activeTabIdOf,
  createTab,
  findTab,
  inPane,
  replaceTab,
  reorderTabsInPane,
  retargetTab,
  showFiles,
  withoutSplit,
  type OpenNoteOptions,
} from './tab-changes.ts'
import {
  insertTabRespectingPins,
  otherPane,
  pickActiveTabId,
  tabsOfPane,
  type PaneId,
  type WorkspaceTab,
} from './tab-list.ts'
import {
  DEFAULT_SPLIT_VIEW,
  type SplitViewState,
  type WorkspaceChange,
  type WorkspaceState,
} from './workspace-state.ts'

type Orientation = SplitViewState['orientation']

export interface OpenInPaneOptions extends OpenNoteOptions {
  /** Turns the split, or begins one. */
  orientation?: Orientation
}

export interface MoveTabOptions {
  targetIndex?: number
  orientation?: Orientation
}

/** Joins two panes. If both showed a note, only the tab in the remaining pane stays, and pinned tabs. */
const withoutCopies = (tabs: readonly WorkspaceTab[], staying: readonly WorkspaceTab[]) => {
  const shown = new Set(staying.flatMap(({ path }) => path ?? []))
  return tabs.filter((tab) => staying.includes(tab) || tab.pinned || tab.path === null || !shown.has(tab.path))
}

export const closeSplitView = ({ tabs, splitView }: WorkspaceState): WorkspaceChange => ({
  tabs: inPane(withoutCopies(tabs, tabsOfPane(tabs, 'primary')), 'primary'),
  splitView: withoutSplit(splitView),
})

/** A new split begins with the open note in both panes. */
export function toggleSplitView(state: WorkspaceState, wanted?: Orientation): WorkspaceChange {
  const { splitView } = state
  if (splitView.enabled) {
    if (!wanted || wanted === splitView.orientation) return closeSplitView(state)
    return { splitView: { ...splitView, orientation: wanted } }
  }
  const tabs = inPane(state.tabs, 'primary')
  const split = { ...DEFAULT_SPLIT_VIEW, orientation: wanted ?? 'horizontal' }
  const path = findTab(state, state.activeTabId)?.path
  if (!path) return { tabs, splitView: split }
  const tab = createTab(path, 'secondary')
  return {
    tabs: [...tabs, tab],
    splitView: { ...split, enabled: true, focusedPane: 'secondary', activeSecondaryTabId: tab.id },
  }
}

/** A board needs the whole page. */
const isBoard = (state: WorkspaceState, { path }: WorkspaceTab) =>
  path !== null && (path === state.activeKanbanBoardPath || isKanbanBoardPath(path))

/** The note that stays in the primary pane while the secondary one shows another. */
function findAnchor(state: WorkspaceState) {
  const withNotes = tabsOfPane(state.tabs, 'primary').filter((tab) => tab.path && !isBoard(state, tab))
  const active = withNotes.find(({ id }) => id === state.activeTabId)
  return active ?? withNotes.toSorted((one, other) => +other.lastAccess - +one.lastAccess)[0]
}

export function openNoteInPane(
  state: WorkspaceState,
  path: string,
  wanted: PaneId,
  { allowDuplicateTabs, orientation }: OpenInPaneOptions,
): WorkspaceChange {
  const anchor = wanted === 'secondary' ? findAnchor(state) : undefined
  const pane = anchor ? 'secondary' : 'primary'
  // Without a note to stand beside there is nothing to split.
  const gathers = wanted === 'secondary' && !anchor
  const split = !orientation
    ? state.splitView
    : { ...(state.splitView.enabled ? state.splitView : DEFAULT_SPLIT_VIEW), orientation }
  const before: WorkspaceState = {
    ...state,
    tabs: gathers ? inPane(state.tabs, 'primary') : state.tabs,
    activeTabId: anchor?.id ?? state.activeTabId,
    splitView: gathers
      ? withoutSplit(split)
      : { ...split, enabled: Boolean(anchor) || split.enabled, focusedPane: pane },
  }
  const { activeTabId, splitView } = before
  const shown = { ...showFiles, activeTabId, splitView }

  const inThisPane = tabsOfPane(before.tabs, pane)
  const known = allowDuplicateTabs ? undefined : inThisPane.find((tab) => tab.path === path)
  const active = inThisPane.find(({ id }) => id === activeTabIdOf(before, pane))
  if (known) {
    const tabs = replaceTab(before.tabs, { ...known, lastAccess: new Date() })
    return { ...shown, tabs, ...activateInPane(before, pane, known.id) }
  }
  if (!active) {
    const tab = createTab(path, pane)
    return { ...shown, tabs: [...before.tabs, tab], ...activateInPane(before, pane, tab.id) }
  }
  return { ...shown, tabs: active.path === path ? before.tabs : replaceTab(before.tabs, retargetTab(active, path)) }
}

/** A board needs the whole page, so a pane in which it opens goes back to the note that it showed before. */
export function keepBoardOutOfPanes(state: WorkspaceState, path: string): WorkspaceState {
  let next = state
  for (const pane of ['primary', 'secondary'] as const) {
    const tab = next.splitView.enabled && findTab(next, activeTabIdOf(next, pane))
    if (!tab || tab.path !== path) continue
    const before = tab.history[tab.historyIndex - 1]
    const other = tabsOfPane(next.tabs, pane).find(({ id }) => id !== tab.id)
    if (before && !tab.pinned) {
      const history = tab.history.slice(0, tab.historyIndex)
      const tabs = replaceTab(next.tabs, { ...tab, path: before, history, historyIndex: history.length - 1 })
      next = { ...next, tabs }
    } else next = { ...next, ...(other ? activateInPane(next, pane, other.id) : closePane(next, pane)) }
  }
  return next
}

export function moveTabToPane(
  state: WorkspaceState,
  id: string,
  pane: PaneId,
  options: MoveTabOptions,
): WorkspaceChange {
  const { targetIndex, orientation = state.splitView.orientation } = options
  const tab = findTab(state, id)
  if (!tab) return null
  const source = tabsOfPane(state.tabs, tab.pane)
  const place = source.indexOf(tab)
  if (tab.pane === pane) {
    if (targetIndex === undefined) return null
    return reorderTabsInPane(state, pane, place, Math.min(targetIndex, source.length - 1))
  }

  const left = source.toSpliced(place, 1)
  const target = insertTabRespectingPins(
    tabsOfPane(state.tabs, pane),
    { ...tab, pane, lastAccess: new Date() },
    targetIndex,
  )
  const standing = left.filter((other) => !isBoard(state, other))
  if (!standing.length) {
    const splitView = { ...withoutSplit(state.splitView), orientation }
    const moved = target.filter((other) => other.id === id)
    const tabs = inPane([...left, ...withoutCopies(target, moved)], 'primary')
    return { ...showFiles, tabs, activeTabId: id, splitView }
  }
  const stays = pickActiveTabId(standing, activeTabIdOf(state, tab.pane), place)
  const [activeTabId, activeSecondaryTabId] = pane === 'primary' ? [id, stays] : [stays, id]
  return {
    ...showFiles,
    tabs: pane === 'primary' ? [...target, ...left] : [...left, ...target],
    activeTabId,
    splitView: { ...state.splitView, enabled: true, orientation, focusedPane: pane, activeSecondaryTabId },
  }
}

/** Each group of tabs changes sides and keeps its share of the space. */
export function swapPanes(state: WorkspaceState): WorkspaceChange {
  const { splitView, activeTabId } = state
  if (!splitView.enabled) return null
  return {
    tabs: state.tabs.map((tab) => ({ ...tab, pane: otherPane(tab.pane) })),
    activeTabId: splitView.activeSecondaryTabId,
    splitView: {
      ...splitView,
      activeSecondaryTabId: activeTabId,
      focusedPane: otherPane(splitView.focusedPane),
      dividerPosition: 100 - splitView.dividerPosition,
    },
  }
}

export function closePane(state: WorkspaceState, pane: PaneId): WorkspaceChange {
  if (!state.splitView.enabled) return null
  const stays = otherPane(pane)
  const pinned = inPane(
    tabsOfPane(state.tabs, pane).filter((tab) => tab.pinned),
    'primary',
  )
  const tabs = pinned.reduce(
    (all, tab) => insertTabRespectingPins(all, tab),
    inPane(tabsOfPane(state.tabs, stays), 'primary'),
  )
  const activeTabId = pickActiveTabId(tabs, activeTabIdOf(state, stays), 0)
  return { tabs, activeTabId, splitView: withoutSplit(state.splitView), ...(activeTabId && { currentView: 'files' }) }
}
