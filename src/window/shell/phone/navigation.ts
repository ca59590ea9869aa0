import { appStore, findTab, uiController, type WorkspaceState } from '#core/workspace/index.ts'
import { exitPhoneApp } from '#core/ui/back-handlers.ts'

const EXIT_WITHIN = 2000

/** Returns the parts of the workspace's state that the phone's bars need. */
export function describePlace(state: WorkspaceState) {
  const { activeTabId, currentView, dashboardOverlay, viewStack } = state
  const tab = findTab(state, activeTabId)
  const hasTabBack = !dashboardOverlay && tab !== undefined && tab.historyIndex > 0
  const editorVisible = tab !== undefined && currentView === 'files' && !dashboardOverlay
  return {
    path: tab?.path ?? null,
    editorVisible,
    hasTabBack,
    canGoBack: hasTabBack || editorVisible || viewStack.length > 0 || currentView !== 'files',
    canGoForward: tab !== undefined && (dashboardOverlay || tab.historyIndex < tab.history.length - 1),
  }
}

/**
 * Goes back one step: to the previous note, the dashboard, the previous view or the files. Returns false if there is
 * none.
 */
export function goBack(): boolean {
  const state = appStore.getState()
  const { hasTabBack, editorVisible } = describePlace(state)
  if (hasTabBack) state.navigateBack()
  else if (editorVisible) state.setDashboardOverlay(true)
  else if (state.goBackInViewStack()) return true
  else if (state.currentView !== 'files') state.setCurrentView('files')
  else return false
  return true
}

export function goForward(): void {
  const { dashboardOverlay, activeTabId, setDashboardOverlay, navigateForward } = appStore.getState()
  if (dashboardOverlay && activeTabId) setDashboardOverlay(false)
  else navigateForward()
}

let lastExit = -Infinity

/** Handles the phone's back button. With nothing to go back to, a second press closes the program. */
export function goBackOrExit(now = Date.now()): void {
  if (goBack()) return
  if (now - lastExit < EXIT_WITHIN) return exitPhoneApp()
  lastExit = now
  uiController.showToast('Press back again to exit', 'success')
}
