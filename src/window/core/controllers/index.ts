export {
  analyticsBootstrap,
  createAnalyticsBootstrap,
  getAnalyticsPort,
  type AnalyticsPort,
} from './analytics/analytics-bootstrap.ts'
export {
  identifyAnalyticsUser,
  initAnalytics,
  installationId,
  setAcquisitionContext,
  setAnalyticsEnabled,
} from './analytics/analytics-service.ts'
export {
  createOnboardingExperiment,
  onboardingExperiment,
  type OnboardingExperiment,
  type OnboardingExperimentRecord,
  type OnboardingVariant,
} from './analytics/onboarding-experiment.ts'
export { bindPort } from './bind-port.ts'
export {
  bookmarksController,
  BookmarksService,
  createBookmarksController,
  getBookmarksPort,
} from './bookmarks-controller.ts'
export { canReadClipboard, copyToClipboard, readClipboard } from './clipboard.ts'
export {
  createDailyNotesController,
  dailyNotesController,
  dailyNoteSettings,
  getDailyNotesPort,
  MOOD_COLORS,
  MOOD_LABELS,
  NOT_A_DAILY_NOTE,
  REFLECTIONS_HEADING,
  type DailyNoteEntry,
  type DailyNoteList,
  type DailyNoteNeighbor,
  type DailyNoteNeighbors,
  type DailyNotesController,
  type DailyNotesPort,
  type Reflection,
} from './daily-notes/index.ts'
export { createDashboardController, dashboardController, type DashboardController } from './dashboard-controller.ts'
export { deletionQuestion } from './deletion-question.ts'
export { fileWatcher } from './file-watcher.ts'
export { getFileWatcherPort, type FileWatcherPort } from './file-watcher-port.ts'
export { createNavigationController, navigationController, type NavigationController } from './navigation-controller.ts'
export { noteMoveEvents, type NoteMove } from './note-move-events.ts'
export {
  createNotesController,
  notesController,
  type CreateNoteOptions,
  type NotesController,
} from './notes-controller.ts'
export { getNotesPort, type NotesPort } from './notes-port.ts'
export { loadPreference, loadPreferences, persistPreference } from './preferences.ts'
export {
  protectedFilesService,
  type ProtectedItemInfo,
  type ProtectResult,
  type RecoveryQuestion,
  type RemovalResult,
  type UnlockResult,
} from './protected-files-service.ts'
export {
  createShellController,
  getShellPort,
  shellController,
  type ShellController,
  type ShellPort,
} from './shell-controller.ts'
export { tagsController } from './tags-controller.ts'
export { registerTaskLists, type TaskLists } from './task-lists.ts'
export { localTextStorage, type TextStorage } from './text-storage.ts'
export { createUiController, uiController, uiLayoutOperations, type UiController } from './ui-controller.ts'
export {
  createVaultController,
  setVaultSwitchGuard,
  vaultController,
  vaultPreferencesAccessor,
  vaultSwitch,
  type VaultController,
} from './vault-controller.ts'
export { createVaultFileEvents, vaultFileEvents, vaultIndexAdapter } from './vault-file-events.ts'
export { getVaultPort, vaultOperations, type VaultPort } from './vault-port.ts'
export { VaultPreferencesService, type VaultPreferencesAccessor } from './vault-preferences-service.ts'
export {
  defaultWorkspaceSession,
  normalizeSplitView,
  hasSessionChanged,
  parseWorkspaceSession,
  workspaceSessionWriter,
  type WorkspaceSession,
} from './workspace-session.ts'
