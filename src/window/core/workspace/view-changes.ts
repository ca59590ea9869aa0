import { pickActiveTabId, tabsOfPane } from './tab-list.ts'
import type { ViewId, WorkspaceChange, WorkspaceState } from './workspace-state.ts'

const LONGEST_VIEW_STACK = 30

export const isLifecycleView = (view: ViewId): boolean => view.startsWith('lifecycle:')

const noTag = { activeTag: null, tagNotePaths: [] }

export const pushView = ({ viewStack, currentView }: WorkspaceState): ViewId[] =>
  [...viewStack, currentView].slice(-LONGEST_VIEW_STACK)

export function changeView(state: WorkspaceState, view: ViewId): WorkspaceChange {
  const { currentView } = state
  const filter = isLifecycleView(view) ? noTag : null
  if (view === currentView) return filter
  const switchesLifecycle = isLifecycleView(view) && isLifecycleView(currentView)
  return {
    ...filter,
    currentView: view,
    previousView: currentView,
    previousActiveTabId: state.activeTabId,
    viewStack: switchesLifecycle ? state.viewStack : pushView(state),
  }
}

export function popView({ viewStack }: WorkspaceState): WorkspaceChange {
  const view = viewStack.at(-1)
  if (!view) return null
  return { currentView: view, viewStack: viewStack.slice(0, -1), ...(isLifecycleView(view) && noTag) }
}

export function returnToPreviousView(state: WorkspaceState): WorkspaceChange {
  const previous = { previousView: null, previousActiveTabId: null }
  if (!state.previousView) return { ...previous, currentView: 'files', activeTabId: null }
  // The tab may have been closed meanwhile.
  const previousActiveTabId = state.previousActiveTabId ?? (state.splitView.enabled ? state.activeTabId : null)
  const activeTabId = previousActiveTabId && pickActiveTabId(tabsOfPane(state.tabs, 'primary'), previousActiveTabId, 0)
  return { ...previous, currentView: state.previousView, activeTabId }
}

export function showKanbanBoard(state: WorkspaceState, path: string): WorkspaceChange {
  const comesFromBoards = state.currentView === 'kanban-manager' || state.currentView === 'kanban-board'
  return {
    ...noTag,
    ...(!comesFromBoards && { previousView: state.currentView, previousActiveTabId: state.activeTabId }),
    currentView: 'kanban-board',
    activeKanbanBoardPath: path,
    // Beside another pane, an empty one would stay.
    activeTabId: state.splitView.enabled ? state.activeTabId : null,
  }
}
