import { DAY_MS } from '#shared/paths/index.ts'
import type { EventProperties, TrackEvent } from './track-event.ts'
import { localTextStorage, type TextStorage } from '../platform/text-storage.ts'

export type OnboardingVariant = 'control' | 'editor_first'

export interface OnboardingExperimentRecord {
  variant: OnboardingVariant
  assignedAt: string
  measuredFromAssignment: boolean
  exposed: boolean
  /** The first workspace was prepared. */
  ready: boolean
  themeApplied: boolean
  /** Notes that were made for the user, and don't count as the user's own. */
  seedPaths: string[]
  /** Steps of the guide that are done. */
  steps: string[]
  /** The day since the assignment to which `reported` belongs. */
  reportingDay: string
  reported: string[]
}

export interface OnboardingExperimentOptions {
  storage?: TextStorage
  now?(): number
  selectVariant?(): OnboardingVariant
}

const STORAGE_KEY = 'yorv.onboarding.experiment'
const EXPERIMENT_ID = 'first_run_v1'

const COUNTED_SOURCES = new Set([
  'sidebar',
  'search',
  'dashboard',
  'backlink',
  'wikilink',
  'tab',
  'recent_activity',
  'daily_note_calendar',
])

function parseRecord(text: string): OnboardingExperimentRecord | null {
  try {
    const record = JSON.parse(text) as OnboardingExperimentRecord | null
    const isKnown = record?.variant === 'control' || record?.variant === 'editor_first'
    if (!record || !isKnown || Number.isNaN(Date.parse(record.assignedAt))) return null
    return [record.steps, record.reported, record.seedPaths].every(Array.isArray) ? record : null
  } catch {
    return null
  }
}

const isBlank = (text: string) => text.trim() === ''

/** Assigns a first-run user to a variant for good, and reports how far the user gets. */
export function createOnboardingExperiment(options: OnboardingExperimentOptions = {}) {
  const { storage = localTextStorage, now = Date.now, selectVariant = () => 'editor_first' } = options
  let capture: TrackEvent = () => false
  const listeners = new Set<() => void>()
  /** The texts that the user typed last, since only these count when a note is saved. */
  const lastEdits = new Map<string, string>()

  const read = (): OnboardingExperimentRecord | null => parseRecord(storage.get(STORAGE_KEY) ?? 'null')

  function save(record: OnboardingExperimentRecord): boolean {
    if (!storage.set(STORAGE_KEY, JSON.stringify(record))) return false
    for (const listener of listeners) listener()
    return true
  }

  const change = (
    changes: (record: OnboardingExperimentRecord) => Partial<OnboardingExperimentRecord> | null,
  ): boolean => {
    const record = read()
    const changed = record && changes(record)
    return Boolean(changed) && save({ ...record!, ...changed })
  }

  const dayOf = (record: OnboardingExperimentRecord) =>
    Math.max(0, Math.floor((now() - Date.parse(record.assignedAt)) / DAY_MS))

  function context(): EventProperties {
    const record = read()
    if (!record) return {}
    return {
      experiment_id: EXPERIMENT_ID,
      experiment_variant: record.variant,
      experiment_assigned_at: record.assignedAt,
      measured_from_assignment: record.measuredFromAssignment,
      day_since_assignment: dayOf(record),
    }
  }

  function report(event: string, properties?: EventProperties): boolean {
    if (!read()) return false
    try {
      return capture(event, { ...context(), ...properties })
    } catch {
      return false
    }
  }

  /** An event that could not be sent is tried again at the next occasion. */
  function reportOncePerDay(key: string, event: string, properties?: EventProperties): void {
    const record = read()
    if (!record) return
    const reportingDay = String(dayOf(record))
    const reported = record.reportingDay === reportingDay ? record.reported : []
    if (reported.includes(key) || !report(event, properties)) return
    change(() => ({ reportingDay, reported: [...reported, key] }))
  }

  function completeStep(step: string): void {
    const isNew = change(({ steps }) => (steps.includes(step) ? null : { steps: [...steps, step] }))
    if (isNew) report('onboarding_guide_step_completed', { step })
  }

  const recordAction = (action: string) =>
    reportOncePerDay(action, 'onboarding_meaningful_action', { action, is_user_initiated: true })

  return {
    read,
    context,
    subscribe(listener: () => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    configureCapture(next: TrackEvent): void {
      capture = next
    },

    enroll(eligible: boolean, allowed = true): OnboardingVariant | null {
      const known = read()
      if (known) return known.variant
      // A damaged record belonged to somebody who was assigned before.
      if (!eligible || !allowed || storage.get(STORAGE_KEY)) return null
      const record: OnboardingExperimentRecord = {
        variant: selectVariant(),
        assignedAt: new Date(now()).toISOString(),
        measuredFromAssignment: false,
        exposed: false,
        ready: false,
        themeApplied: false,
        seedPaths: [],
        steps: [],
        reportingDay: '',
        reported: [],
      }
      if (!save(record)) return null
      const measuredFromAssignment = report('onboarding_experiment_assigned', { measured_from_assignment: true })
      change(() => ({ measuredFromAssignment }))
      return record.variant
    },
    exposed(surface: string): void {
      if (change(({ exposed }) => (exposed ? null : { exposed: true })))
        report('onboarding_experiment_exposed', { surface })
    },
    ready: (): void => void change(() => ({ ready: true })),
    themeApplied: (): void => void change(() => ({ themeApplied: true })),
    observed: (): void => reportOncePerDay('observed', 'onboarding_experiment_observed'),
    setupFailed: (stage: string): void => void report('onboarding_setup_failed', { stage }),
    fallback: (): void => void report('onboarding_experiment_fallback'),
    route: (route: string): void => void report('onboarding_route_selected', { route }),
    guide: (action: string): void => reportOncePerDay(`guide:${action}`, 'onboarding_guide_action', { action }),
    settingsViewed: (): void => completeStep('settings'),
    noteLoadResult: (loaded: boolean): void =>
      reportOncePerDay(`load:${loaded}`, 'onboarding_note_load_result', { outcome: loaded ? 'loaded' : 'failed' }),

    noteOpened(source?: string): void {
      if (!source || !COUNTED_SOURCES.has(source)) return
      if (source === 'search') completeStep('find_note')
      recordAction(source === 'search' ? 'search_result_opened' : 'note_opened')
    },
    seed: (path: string): void =>
      void change(({ seedPaths }) => (seedPaths.includes(path) ? null : { seedPaths: [...seedPaths, path] })),
    isSeed: (path: string): boolean => read()?.seedPaths.includes(path) ?? false,
    edited(path: string, content: string): void {
      const record = read()
      if (record && !record.seedPaths.includes(path)) lastEdits.set(path, content)
    },
    saveResult(path: string, content: string, saved: boolean): void {
      if (lastEdits.get(path) !== content) return
      const nonempty = !isBlank(content)
      const outcome = saved ? 'saved' : 'failed'
      reportOncePerDay(`save:${saved}:${nonempty}`, 'onboarding_note_save_result', { outcome, nonempty })
      if (!saved) return
      lastEdits.delete(path)
      if (!nonempty) return
      completeStep('save_note')
      recordAction('note_saved')
    },
    userNoteCreated(content: string): void {
      if (isBlank(content)) return
      completeStep('save_note')
      recordAction('note_saved')
    },
    taskAction: (action: string): void => recordAction(action),
  }
}

export type OnboardingExperiment = ReturnType<typeof createOnboardingExperiment>

export const onboardingExperiment = createOnboardingExperiment()
