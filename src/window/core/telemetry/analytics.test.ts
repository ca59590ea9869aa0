import { expect, test, vi } from 'vitest'
import type { EventProperties } from './track-event.ts'
import type { TextStorage } from '../platform/text-storage.ts'
import { createAnalyticsBootstrap } from './analytics-bootstrap.ts'
import type { AnalyticsClient } from './analytics-client.ts'
import { createAnalyticsService } from './analytics-service.ts'
import { createOnboardingExperiment } from './onboarding-experiment.ts'

const DAY = 86_400_000

function start() {
  const texts = new Map<string, string>()
  const storage: TextStorage = {
    get: (key) => texts.get(key) ?? null,
    set: (key, value) => (texts.set(key, value), true),
  }
  const sent: [string, EventProperties][] = []
  const client: AnalyticsClient = {
    start: () => {},
    register: () => {},
    capture: (...event) => void sent.push(event),
    identify: () => {},
    optIn: () => {},
    optOut: () => void sent.push(['opted out', {}]),
    reset: () => {},
  }
  const clock = { time: Date.parse('2026-03-01T12:00:00Z') }
  const now = () => clock.time
  const experiment = createOnboardingExperiment({ storage, now })
  const service = createAnalyticsService({ client, storage, now, experiment })
  const names = () => sent.splice(0).map(([name]) => name)
  return { texts, sent, clock, experiment, service, names }
}

test('nothing is sent before the user agrees, and the first run still counts afterwards', () => {
  const { texts, sent, clock, service, names } = start()
  service.initAnalytics(false, 3)
  expect([service.trackEvent('note_created'), sent, texts.get('yorv_has_opened')]).toEqual([false, [], 'true'])
  const firstOpened = new Date(clock.time).toISOString()
  clock.time += DAY
  service.setAnalyticsEnabled(true)
  service.setAnalyticsEnabled(true)
  expect(sent.map(([name, { is_first_open, first_opened_at }]) => [name, is_first_open, first_opened_at])).toEqual([
    ['app_opened', true, undefined],
    ['app_first_opened', undefined, firstOpened],
  ])
  names()
  service.setAnalyticsEnabled(false)
  service.setAnalyticsEnabled(false)
  expect(names()).toEqual(['telemetry_disabled', 'opted out'])
})

test('the first meaningful action within a week completes the activation, once', () => {
  const { clock, service, names } = start()
  service.initAnalytics(true)
  names()
  service.trackEvent('search_performed', { result_count: 0 })
  service.trackEvent('task_quick_add', { source: 'onboarding' })
  expect(names()).toEqual(['search_performed', 'task_quick_add'])
  clock.time += 7 * DAY - 1
  service.trackEvent('note_created')
  service.trackEvent('quick_capture_used')
  const meaningful = 'meaningful_product_action'
  expect(names()).toEqual(['note_created', meaningful, 'activation_completed', 'quick_capture_used', meaningful])
})

test('a late main process holds the start for two seconds, and then still counts', async () => {
  vi.useFakeTimers()
  const log: unknown[] = []
  let arrive = (_context: { installation_id: string; attribution: null }) => {}
  let enabled = true
  const bootstrap = createAnalyticsBootstrap({
    getPort: () => ({
      getAcquisitionContext: () => new Promise((resolve) => (arrive = resolve)),
      getSquirrelRedirect: async () => null,
      markAcquisitionFirstOpenEmitted: async () => true,
      onAITelemetry: () => () => {},
    }),
    service: { setAcquisitionContext: () => log.push('context'), initAnalytics: (...args) => log.push(args) },
  })
  const ready = bootstrap.init(true, 5, () => enabled)
  await vi.advanceTimersByTimeAsync(2000)
  await ready
  expect(log).toEqual([])
  enabled = false
  arrive({ installation_id: 'x', attribution: null })
  await vi.advanceTimersByTimeAsync(0)
  expect(log).toEqual(['context', [false, 5]])
  vi.useRealTimers()
})

test('steps of the first run count once, and events that were not sent are tried again', () => {
  const { clock, experiment, service, names } = start()
  expect(experiment.enroll(true)).toBe('editor_first')
  experiment.edited('/v/a.md', 'words')
  experiment.saveResult('/v/a.md', 'other words', true)
  expect(experiment.read()!.steps).toEqual([])
  experiment.saveResult('/v/a.md', 'words', true)
  experiment.noteOpened('command_palette')
  expect([experiment.read()!.steps, experiment.read()!.reported]).toEqual([['save_note'], []])
  service.initAnalytics(true)
  names()
  for (let count = 0; count < 2; count++) experiment.noteOpened('search')
  expect(names()).toEqual(['onboarding_guide_step_completed', 'onboarding_meaningful_action'])
  clock.time += DAY
  experiment.noteOpened('search')
  expect(names()).toEqual(['onboarding_meaningful_action'])
})

test('a damaged record is never replaced', () => {
  const { texts, experiment } = start()
  experiment.enroll(true)
  const [key] = [...texts.keys()]
  texts.set(key!, '{"variant":"other"}')
  expect([experiment.read(), experiment.enroll(true), texts.get(key!)]).toEqual([null, null, '{"variant":"other"}'])
})
