import { trackEvent, type EventProperties } from '../telemetry/track-event.ts'
import { appStore } from './app-store.ts'
import type { DashboardLens } from './workspace-state.ts'

/** Switches the dashboard's lens and reports what happens on it. */
function createDashboardController() {
  const report = (event: string, properties?: EventProperties) => void trackEvent(event, properties)
  return {
    setLens(lens: DashboardLens): void {
      appStore.getState().setDashboardLens(lens)
      report('dashboard_lens_changed', { lens })
    },
    viewed(lens: DashboardLens, options: { mobile?: boolean } = {}): void {
      report('dashboard_v2_viewed', { lens })
      if (options.mobile) report('mobile_dashboard_viewed', { lens })
    },
    entered: (via: 'sidebar' | 'palette' | 'shortcut' | 'fab') => report('dashboard_v2_entered', { via }),
    lifecycleBucketViewed: (bucket: 'inbox' | 'active' | 'idle') => report('lifecycle_bucket_viewed', { bucket }),
    createTileClicked: (details: EventProperties) => report('dashboard_v2_create_tile_click', details),
    coverAdded: (details: EventProperties) => report('dashboard_cover_added', details),
    coverChanged: (details: EventProperties) => report('dashboard_cover_changed', details),
    coverRemoved: () => report('dashboard_cover_removed'),
    streakViewed: (streak: number) => report('dashboard_v2_streak_viewed', { streak }),
    streakClicked: (streak: number) => report('dashboard_v2_streak_click', { streak }),
    tasksOpenedFromToday: (source: string) => report('dashboard_v2_go_to_tasks', { source }),
    activeNotesOpenedFromToday: (source: string) => report('dashboard_v2_go_to_active_notes', { source }),
    recentActivityOpened: () => report('dashboard_v2_recent_activity_open'),
    recentActivityLongPressed: () => report('recent_activity_long_press', { mode: 'action_sheet' }),
    recentActivityAction: (action: 'rename' | 'delete' | 'multi_select') =>
      report('recent_activity_action', { action }),
    recentActivityRenameSucceeded: () => report('recent_activity_rename_success'),
    recentActivityDeleteSucceeded: (count: number) => report('recent_activity_delete_success', { count }),
    brainstormOpened: (state: 'existing' | 'empty') => report('dashboard_v2_brainstorm_opened', { state }),
    moodQuickSaved: (mood: string | number, label: string) => report('dashboard_v2_mood_quick_save', { mood, label }),
    moodDailyNoteOpened: () => report('dashboard_v2_mood_open_daily_note'),
    reflectionInlineSaved: (length: number) => report('dashboard_v2_reflection_inline_save', { length }),
    promptDailyNoteOpened: () => report('dashboard_v2_prompt_open_daily_note'),
    reflectionOpened: () => report('dashboard_v2_open_reflection'),
    moodHistoryOpened: () => report('dashboard_v2_open_mood_history'),
  }
}

export const dashboardController = createDashboardController()
