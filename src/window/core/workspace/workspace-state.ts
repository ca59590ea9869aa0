import type { AutoTagCount, AutoTagRow, ManualTagCount } from '#shared/database/index.ts'
import type { NoteRecord } from '../note-files/note-records.ts'
import type { PaneId, WorkspaceTab } from './tab-list.ts'

/**
 * What the main area can show: the notes, and views that other parts of the window lead to. A feature adds its own:
 * `declare module '#core/workspace/workspace-state.ts' { interface Views { diary: true } }`
 * @public
 */
export interface Views {
  files: true
  'lifecycle:inbox': true
  'lifecycle:active': true
  'lifecycle:idle': true
  chat: true
  tasks: true
  'kanban-manager': true
  'kanban-board': true
}
export type ViewId = keyof Views

export const DASHBOARD_LENSES = ['today', 'inbox', 'brainstorm', 'collections', 'reflect'] as const
export type DashboardLens = (typeof DASHBOARD_LENSES)[number]

export interface SplitViewState {
  enabled: boolean
  /** Horizontal: side by side; vertical: the primary pane above. */
  orientation: 'horizontal' | 'vertical'
  /** Receives opened notes and the steps through the history. */
  focusedPane: PaneId
  activeSecondaryTabId: string | null
  /** The primary pane's share in per cent. */
  dividerPosition: number
}

export const DEFAULT_SPLIT_VIEW: Readonly<SplitViewState> = Object.freeze({
  enabled: false,
  orientation: 'horizontal',
  focusedPane: 'primary',
  activeSecondaryTabId: null,
  dividerPosition: 50,
})

export const clampDivider = (percent: number): number => Math.max(20, Math.min(80, percent))

export interface DraggedEntry {
  path: string
  isDirectory: boolean
}

export interface WorkspaceState {
  vaultPath: string | null
  /** Newest first. */
  recentVaults: string[]
  /** Every entry of the vault that the window knows. */
  notes: NoteRecord[]
  currentView: ViewId
  /** False shows the first run in place of the workspace. */
  onboardingComplete: boolean
  /** The editor of the active tab holds unsaved text. */
  hasChanges: boolean
  previousView: ViewId | null
  previousActiveTabId: string | null
  /** Views to go back to, oldest first. */
  viewStack: ViewId[]
  /** The dashboard lies over an active tab; only phones do that. */
  dashboardOverlay: boolean
  /** The tabs of both panes. Tabs of the same pane are in their order. */
  tabs: WorkspaceTab[]
  /** The active tab of the primary pane. */
  activeTabId: string | null
  draggingNote: DraggedEntry | null
  draggingTab: { tabId: string; pane: PaneId } | null
  tags: ManualTagCount[]
  /** The tag whose notes the sidebar lists. */
  activeTag: string | null
  tagNotePaths: string[]
  /** The suggested tags of the open note. */
  autoTags: AutoTagRow[]
  allAutoTags: AutoTagCount[]
  bookmarks: string[]
  /** Protected files and folders whose key the main process holds. */
  unlockedProtectedRoots: string[]
  dashboardLens: DashboardLens
  splitView: SplitViewState
  /** Null asks the whole vault. */
  askBrainFolderScope: string | null
  askBrainCurrentChatId: string | null
  activeKanbanBoardPath: string | null
  /** Asks the kanban manager for its form of a new board. */
  pendingNewProject: boolean
  /** A newly chosen vault is being read; its setup screen covers the window. */
  vaultSetupInProgress: boolean
}

/** Null when there is nothing to change. */
export type WorkspaceChange = Partial<WorkspaceState> | null

export const createWorkspaceState = (): WorkspaceState => ({
  vaultPath: null,
  recentVaults: [],
  notes: [],
  currentView: 'files',
  onboardingComplete: false,
  hasChanges: false,
  previousView: null,
  previousActiveTabId: null,
  viewStack: [],
  dashboardOverlay: false,
  tabs: [],
  activeTabId: null,
  draggingNote: null,
  draggingTab: null,
  tags: [],
  activeTag: null,
  tagNotePaths: [],
  autoTags: [],
  allAutoTags: [],
  bookmarks: [],
  unlockedProtectedRoots: [],
  dashboardLens: 'today',
  splitView: { ...DEFAULT_SPLIT_VIEW },
  askBrainFolderScope: null,
  askBrainCurrentChatId: null,
  activeKanbanBoardPath: null,
  pendingNewProject: false,
  vaultSetupInProgress: false,
})
