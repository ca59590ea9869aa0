import type { DashboardLens, ViewId } from '../workspace/workspace-state.ts'
import type { PaneId, WorkspaceTab } from '../workspace/tab-list.ts'
import type { IconShape } from '../ui/parts/icon.tsx'
import type { LoadComponent } from './lazy-component.ts'
import { createSlot } from './slot.ts'

/** The pane that a file is shown in. */
export interface FileViewProps {
  path: string
  paneId: PaneId
  isFocused: boolean
  /** Only one pane has room for what stands beside the text. */
  showPanels: boolean
}

interface FileView {
  id: string
  /** The first view that takes the path shows it. */
  opens(path: string): boolean
  /** It draws the line above the text itself. */
  hasHead?: boolean
  load: LoadComponent<FileViewProps>
}

/** What a pane shows for each kind of file. */
export const fileViews = createSlot<FileView>()
export const fileViewFor = (path: string) => fileViews.entries.find((view) => view.opens(path))

type TabKind = NonNullable<WorkspaceTab['kind']>

/** What a pane shows for a tab without a file. */
export const tabPages = createSlot<{ id: TabKind; load: LoadComponent<{ kind: TabKind }> }>()

interface MainView {
  /** The dashboard is shown while no note is open, all others when they are the workspace's `currentView`. */
  id: ViewId | 'dashboard'
  /** Named when the view fails. */
  title: string
  /** Views of the same place follow each other without a change of the page. */
  place?: string
  load: LoadComponent
}

/** What fills the main area in place of the notes. */
export const mainViews = createSlot<MainView>()

/** The dashboard's own views, in the order of its switch. */
export const dashboardLenses = createSlot<{ id: DashboardLens; title: string; icon: IconShape; load: LoadComponent }>([
  'today',
  'inbox',
  'brainstorm',
  'collections',
  'reflect',
])

export interface SidebarPanelProps {
  /** Grows when the user asks for the panel again. */
  asked: number
  /** Shows the files again. */
  onClose(): void
}

/** What the sidebar can show in place of the files. */
export const sidebarPanels = createSlot<{ id: 'search'; load: LoadComponent<SidebarPanelProps> }>()

interface RightBarPanelProps {
  /** Of the pane that has the focus. */
  path: string | null
}

/** Tabs of the right bar that belong to features. */
export const rightBarPanels = createSlot<{ id: 'today' | 'ask'; load: LoadComponent<RightBarPanelProps> }>()

/** What fills a whole window: the first run, and the small windows of the global shortcuts. */
export const windowPages = createSlot<{
  id: 'onboarding' | 'quick-capture' | 'task-quick-capture' | 'scratchpad-jot'
  load: LoadComponent
}>()
