import { isNativeMobile } from '#core/platform/index.ts'
import { trackEvent, type TrackEvent } from '#core/telemetry/index.ts'

export type FirstValueAction = 'note' | 'task' | 'skipped'
export type OnboardingFlow = 'fresh_direct' | 'existing_vault' | 'sync_connect'

interface Completed {
  vaultNoteCount: number
  flow: OnboardingFlow
  theme: string
  accentColor: string
  role?: string
  useCase?: string
  cohort?: string
  tasksCreated?: number
  calendarConnected?: boolean
  firstValueAction?: FirstValueAction
}

interface AnalyticsOptions {
  isPhone?(): boolean
  track?: TrackEvent
}

/** Reports how somebody gets through the first run. */
export function createOnboardingAnalytics({ isPhone = isNativeMobile, track = trackEvent }: AnalyticsOptions = {}) {
  const trackOnPhone: TrackEvent = (name, properties) => isPhone() && track(name, properties)
  return {
    tasksCreated: (count: number) => void track('onboarding_tasks_created', { count }),
    customizationCompleted: ({
      theme,
      accentColor,
      editorTheme,
    }: {
      theme: string
      accentColor: string
      editorTheme: string
    }) =>
      void track('onboarding_customization_completed', { theme, accent_color: accentColor, editor_theme: editorTheme }),
    completed(given: Completed): void {
      const { vaultNoteCount, flow, tasksCreated = 0, firstValueAction = 'none', cohort = 'skipped' } = given
      track('onboarding_completed', {
        vault_note_count: vaultNoteCount,
        flow,
        role: given.role ?? 'unknown',
        use_case: given.useCase ?? 'unknown',
        cohort,
        theme: given.theme,
        accent_color: given.accentColor,
        tasks_created: tasksCreated,
        calendar_connected: given.calendarConnected ?? false,
        first_value_action: firstValueAction,
      })
      trackOnPhone('mobile_onboarding_completed', {
        cohort,
        flow,
        first_value_action: firstValueAction,
        vault_note_count: vaultNoteCount,
        tasks_created: tasksCreated,
      })
    },
    pathSelected: (path: string) => void trackOnPhone('mobile_onboarding_path_selected', { path }),
    firstValueViewed: () => void trackOnPhone('mobile_first_value_viewed'),
    firstValueCompleted: (actionType: string, elapsed: number) =>
      void trackOnPhone('mobile_first_value_completed', { action_type: actionType, elapsed_ms: Math.round(elapsed) }),
    firstValueSkipped: (elapsed: number) =>
      void trackOnPhone('mobile_first_value_skipped', { elapsed_ms: Math.round(elapsed) }),
    failed: (stage: string, reason: string) => void trackOnPhone('mobile_onboarding_failed', { stage, reason }),
  }
}

export const onboardingAnalytics = createOnboardingAnalytics()
