import { appStore, type AppState } from './app-store.ts'
import { isLifecycleView } from './view-changes.ts'
import type { ViewId, WorkspaceState } from './workspace-state.ts'
import { uiController } from './ui-controller.ts'

interface NavigationStore {
  getState(): AppState
  setState(changes: Partial<WorkspaceState>): void
}

export interface NavigationControllerOptions {
  appStore?: NavigationStore
  setSidebarCollapsed?(collapsed: boolean): unknown
}

/** Changes of the main view, with what belongs to them. */
export function createNavigationController(options: NavigationControllerOptions = {}) {
  const { appStore: store = appStore, setSidebarCollapsed = uiController.setSidebarCollapsed } = options

  const controller = {
    setCurrentView(view: ViewId): void {
      store.getState().setCurrentView(view)
      // The sidebar lists the notes of the view.
      if (isLifecycleView(view)) setSidebarCollapsed(false)
    },
    returnToPrevious: (): void => store.getState().returnToPrevious(),
    goBackInViewStack: (): boolean => store.getState().goBackInViewStack(),
    setDashboardOverlay: (shown: boolean): void => store.getState().setDashboardOverlay(shown),
    openKanbanBoard: (path: string): void => store.getState().openKanbanBoard(path),
    openKanbanManager: (): void => store.setState({ currentView: 'kanban-manager', activeKanbanBoardPath: null }),
    /** On the page that it showed last. */
    showDashboard(): void {
      if (store.getState().splitView.enabled) store.getState().toggleSplitView()
      controller.setCurrentView('files')
      const { activeTabId, previousActiveTabId } = store.getState()
      store.setState({
        activeTabId: null,
        previousActiveTabId: activeTabId ?? previousActiveTabId,
        activeTag: null,
        tagNotePaths: [],
      })
    },
    openDashboard(): void {
      controller.showDashboard()
      store.getState().setDashboardLens('today')
    },
  }
  return controller
}

export const navigationController = createNavigationController()
