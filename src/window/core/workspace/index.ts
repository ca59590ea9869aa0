export { activeNote, activePath, focusedPath, useActivePath, useFocusedPath, useNoteAt } from './active-note.ts'
export { appStore, createAppStore, type AppState, type WorkspaceActions } from './app-store.ts'
export {
  bookmarksController,
  BookmarksService,
  createBookmarksController,
  getBookmarksPort,
} from './bookmarks-controller.ts'
export { createDashboardController, dashboardController, type DashboardController } from './dashboard-controller.ts'
export { createEditorPanelsController, editorPanelsController } from './editor-panels-controller.ts'
export {
  createEditorPanelsStore,
  editorPanelsStore,
  type BacklinksPanelState,
  type EditorFocusRequest,
  type EditorPanelsStore,
  type OutlineHeading,
} from './editor-panels-store.ts'
export {
  clearEditorStates,
  forgetEditorState,
  registerEditorStateFields,
  restoreEditorState,
  saveEditorState,
  type EditorStateFields,
} from './editor-states.ts'
export { createNavigationController, navigationController, type NavigationController } from './navigation-controller.ts'
export { findNote } from './note-list.ts'
export type { MoveTabOptions } from './pane-changes.ts'
export {
  isTranscriptionSetupError,
  recordingStatusStore,
  type RecordingStatusState,
  type TranscriptionStatusEntry,
} from './recording-status-store.ts'
export { activeTabIdOf, findTab, focusedPaneOf, type OpenNoteOptions } from './tab-changes.ts'
export {
  FILE_DRAG_TYPE,
  isTabDrag,
  readDroppedNotePath,
  setTabDragData,
  TAB_DRAG_TYPE,
  TASK_DRAG_TYPE,
  type FileDrag,
  type TabDrag,
} from './tab-drag.ts'
export { otherPane, tabsOfPane, type PaneId, type WorkspaceTab } from './tab-list.ts'
export { createUiController, uiController, uiLayoutOperations, type UiController } from './ui-controller.ts'
export {
  createUiStore,
  uiStore,
  type SettingsRequest,
  type Toast,
  type ToastAction,
  type UiState,
  type UiStore,
} from './ui-store.ts'
export { setUnsaved, unsavedNotes } from './unsaved-notes.ts'
export { vaultTree } from './vault-tree.ts'
export { isLifecycleView } from './view-changes.ts'
export {
  defaultWorkspaceSession,
  normalizeSplitView,
  hasSessionChanged,
  parseWorkspaceSession,
  workspaceSessionWriter,
  type WorkspaceSession,
} from './workspace-session.ts'
export {
  clampDivider,
  DASHBOARD_LENSES,
  DEFAULT_SPLIT_VIEW,
  type DashboardLens,
  type DraggedEntry,
  type SplitViewState,
  type ViewId,
  type WorkspaceState,
} from './workspace-state.ts'
