import {
  clampDivider,
  DASHBOARD_LENSES,
  DEFAULT_SPLIT_VIEW,
  type DashboardLens,
  type SplitViewState,
  type WorkspaceState,
} from './workspace-state.ts'
import type { PaneId, WorkspaceTab } from './tab-list.ts'

/** What a window finds again after a restart. */
export type WorkspaceSession = Pick<WorkspaceState, 'tabs' | 'activeTabId' | 'dashboardLens' | 'splitView'>

export const SESSION_PREFERENCE = 'session'

const defaultWorkspaceSession = (): WorkspaceSession => ({
  tabs: [],
  activeTabId: null,
  dashboardLens: 'today',
  splitView: { ...DEFAULT_SPLIT_VIEW },
})

const FIELDS = ['tabs', 'activeTabId', 'dashboardLens', 'splitView'] as const

export const hasSessionChanged = (now: WorkspaceSession, before: WorkspaceSession): boolean =>
  FIELDS.some((field) => now[field] !== before[field])

export const workspaceSessionWriter = {
  serialize: ({ tabs, activeTabId, dashboardLens, splitView }: WorkspaceSession): string =>
    JSON.stringify({ tabs, activeTabId, dashboardLens, splitView }),
  save: (
    preferences: { set(key: string, value: string): Promise<unknown> },
    state: WorkspaceSession,
  ): Promise<unknown> => preferences.set(SESSION_PREFERENCE, workspaceSessionWriter.serialize(state)),
}

/** The window had hung when the program ended. A tab may be the cause, so none is opened before the user does. */
export const areTabsWaiting = new URLSearchParams(globalThis.location?.search).get('tabs') === 'waiting'

function restoreTab(saved: WorkspaceTab): WorkspaceTab {
  const lastAccess = new Date(saved.lastAccess)
  return {
    ...saved,
    history: saved.history ?? [],
    // A time that cannot be read could not be saved again either.
    lastAccess: Number.isNaN(+lastAccess) ? new Date(0) : lastAccess,
    pane: saved.pane === 'secondary' ? 'secondary' : 'primary',
    pinned: saved.pinned ?? false,
  }
}

function restoreLens(saved: unknown): DashboardLens {
  if (saved === 'connect') return 'brainstorm'
  return DASHBOARD_LENSES.find((lens) => lens === saved) ?? 'today'
}

/** The tab that is wanted, else the first of its pane. */
const activeIn = (tabs: readonly WorkspaceTab[], pane: PaneId, wanted: unknown) => {
  const inPane = tabs.filter((tab) => tab.pane === pane)
  return (inPane.find(({ id }) => id === wanted) ?? inPane[0])?.id ?? null
}

/** Two panes only where both have a tab; the focus always comes back to the first. */
function normalizeSplitView(
  saved: Partial<SplitViewState> | null | undefined,
  tabs: readonly WorkspaceTab[],
): SplitViewState {
  const divider = saved?.dividerPosition
  const split: SplitViewState = {
    ...DEFAULT_SPLIT_VIEW,
    orientation: saved?.orientation === 'vertical' ? 'vertical' : 'horizontal',
    dividerPosition: typeof divider === 'number' && Number.isFinite(divider) ? clampDivider(divider) : 50,
  }
  const activeSecondaryTabId = activeIn(tabs, 'secondary', saved?.activeSecondaryTabId)
  if (saved?.enabled !== true || !activeSecondaryTabId || !activeIn(tabs, 'primary', null)) return split
  return { ...split, enabled: true, activeSecondaryTabId }
}

export function parseWorkspaceSession(text: string | null): WorkspaceSession {
  if (!text) return defaultWorkspaceSession()
  try {
    const saved = JSON.parse(text) as Partial<WorkspaceSession>
    let tabs = Array.isArray(saved.tabs) ? saved.tabs.map(restoreTab) : []
    const splitView = normalizeSplitView(areTabsWaiting ? null : saved.splitView, tabs)
    if (!splitView.enabled) tabs = tabs.map((tab) => ({ ...tab, pane: 'primary' }))
    return {
      tabs,
      // Null: the dashboard was showing.
      activeTabId:
        areTabsWaiting || (saved.activeTabId === null && !splitView.enabled)
          ? null
          : activeIn(tabs, 'primary', saved.activeTabId),
      dashboardLens: restoreLens(saved.dashboardLens),
      splitView,
    }
  } catch (error) {
    console.error('[VaultPreferencesService] Failed to parse session:', error)
    return defaultWorkspaceSession()
  }
}
