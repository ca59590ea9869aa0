import { DAY_MS } from '#shared/paths/index.ts'
import { version } from '../../../../package.json'
import { setEventTracker, type EventProperties, type TrackEvent } from './track-event.ts'
import { localTextStorage, type TextStorage } from '../platform/text-storage.ts'
import {
  acquisitionIds,
  attributionProperties,
  createAcquisitionRecord,
  detectProduct,
  platformOfProduct,
  type AcquisitionContext,
  type AcquisitionRecord,
} from './acquisition.ts'
import { analyticsClient, type AnalyticsClient } from './analytics-client.ts'
import { onboardingExperiment, type OnboardingExperiment } from './onboarding-experiment.ts'

export interface AnalyticsOptions {
  client?: AnalyticsClient
  storage?: TextStorage
  now?(): number
  experiment?: Pick<OnboardingExperiment, 'context' | 'configureCapture' | 'observed'>
}

const INSTALLATION_ID = 'yorv_installation_id_v1'
const HAS_OPENED = 'yorv_has_opened'
const FIRST_OPENED_AT = 'yorv_first_opened_at_v1'
const FIRST_OPEN_HANDLED = 'yorv_app_first_opened_emitted_v1'
const ACTIVATED = 'yorv_activation_completed_v1'
const INTERNAL = 'yorv_internal_analytics'

const CONTRACT_VERSION = '1.0.0'
const ACTIVATION_WINDOW_MS = 7 * DAY_MS

function meaningfulActionOf(event: string, properties: EventProperties = {}): string | null {
  switch (event) {
    case 'note_created':
      return 'note_created'
    case 'quick_capture_used':
      return 'capture_created'
    case 'task_quick_add':
    case 'task_quick_added':
      return properties.source === 'onboarding' ? null : 'task_created'
    case 'daily_note_opened':
      return properties.is_user_initiated === true ? 'daily_note_opened' : null
    case 'search_performed':
      return typeof properties.result_count === 'number' && properties.result_count > 0 ? 'successful_search' : null
    default:
      return null
  }
}

function randomEventId(): string {
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID()
  const random = () => Math.random().toString(36).slice(2)
  return `${Date.now().toString(36)}-${random()}-${random()}`
}

/** Usage events of this window: nothing is sent unless the user has agreed to it. */
export function createAnalyticsService(options: AnalyticsOptions = {}) {
  const {
    client = analyticsClient,
    storage = localTextStorage,
    now = Date.now,
    experiment = onboardingExperiment,
  } = options
  let isStarted = false
  let isFirstOpen = false
  let acquisition: AcquisitionRecord | null = null
  let onFirstOpenEmitted: ((eventId: string) => void) | null = null

  const nowText = () => new Date(now()).toISOString()

  function installationId(): string {
    const id = acquisition?.installation_id ?? (storage.get(INSTALLATION_ID) || randomEventId())
    storage.set(INSTALLATION_ID, id)
    return id
  }

  const commonProperties = (): EventProperties => ({
    installation_id: installationId(),
    contract_version: CONTRACT_VERSION,
    ...attributionProperties(acquisition),
    environment: acquisition?.environment ?? 'production',
    is_internal: acquisition?.is_internal === true || storage.get(INTERNAL) === 'true',
    ...acquisitionIds(acquisition),
  })

  const register = () =>
    client.register({
      ...commonProperties(),
      app_version: version || 'unknown',
      os_platform: (typeof navigator !== 'undefined' && navigator.platform) || 'unknown',
    })

  const captureContractEvent = (event: string, properties: EventProperties) =>
    client.capture(event, { event_id: randomEventId(), occurred_at: nowText(), ...commonProperties(), ...properties })

  /** The first run counts also when the user agrees only later. */
  function markFirstOpen(): void {
    installationId()
    if (storage.get(HAS_OPENED)) return
    isFirstOpen = true
    storage.set(HAS_OPENED, 'true')
    if (!storage.get(FIRST_OPENED_AT)) storage.set(FIRST_OPENED_AT, nowText())
  }

  function emitFirstOpen(isDesktop: boolean): void {
    const stored = storage.get(FIRST_OPENED_AT)
    if (!stored || storage.get(FIRST_OPEN_HANDLED)) return
    const eventId = isDesktop ? acquisition?.first_open_event_id : undefined
    const time = isDesktop ? (acquisition?.first_opened_at ?? stored) : nowText()
    if (!acquisition?.first_open_emitted) {
      captureContractEvent('app_first_opened', {
        ...(eventId && { event_id: eventId }),
        occurred_at: time,
        first_opened_at: time,
      })
      if (eventId) onFirstOpenEmitted?.(eventId)
    }
    storage.set(FIRST_OPEN_HANDLED, 'true')
  }

  function emitAppOpened(vaultNoteCount?: number): void {
    const product = detectProduct(acquisition)
    const isDesktop = product === 'yorv_desktop'
    client.capture('app_opened', {
      is_first_open: isFirstOpen,
      platform: isDesktop ? 'desktop' : platformOfProduct(product),
      ...(vaultNoteCount !== undefined && { vault_note_count: vaultNoteCount }),
    })
    isFirstOpen = false
    emitFirstOpen(isDesktop)
  }

  function recordMeaningfulAction(event: string, properties?: EventProperties): void {
    const action = meaningfulActionOf(event, properties)
    const isDesktop = detectProduct(acquisition) === 'yorv_desktop'
    const firstOpenedAt = (isDesktop && acquisition?.first_opened_at) || storage.get(FIRST_OPENED_AT)
    if (!action || !firstOpenedAt || !storage.get(FIRST_OPEN_HANDLED)) return
    captureContractEvent('meaningful_product_action', {
      action_name: action,
      is_user_initiated: true,
      first_opened_at: firstOpenedAt,
    })
    const age = now() - Date.parse(firstOpenedAt)
    if (storage.get(ACTIVATED) || !(age >= 0 && age < ACTIVATION_WINDOW_MS)) return
    captureContractEvent('activation_completed', {
      activation_action: action,
      first_opened_at: firstOpenedAt,
      activated_at: nowText(),
    })
    storage.set(ACTIVATED, 'true')
  }

  const trackEvent: TrackEvent = (event, properties) => {
    if (!isStarted) return false
    client.capture(event, { ...experiment.context(), ...properties })
    recordMeaningfulAction(event, properties)
    return true
  }

  function start(vaultNoteCount?: number): void {
    client.start()
    register()
    isStarted = true
    experiment.configureCapture(trackEvent)
    emitAppOpened(vaultNoteCount)
    experiment.observed()
  }

  return {
    trackEvent,
    installationId,
    identifyAnalyticsUser(distinctId: string, properties?: EventProperties): void {
      if (isStarted) client.identify(distinctId, properties)
    },
    initAnalytics(enabled: boolean, vaultNoteCount?: number): void {
      markFirstOpen()
      if (enabled && !isStarted) start(vaultNoteCount)
    },
    /** Follows the user's decision at once. */
    setAnalyticsEnabled(enabled: boolean): void {
      markFirstOpen()
      if (enabled) {
        if (isStarted) return
        client.optIn()
        start()
        return
      }
      trackEvent('telemetry_disabled')
      experiment.configureCapture(() => false)
      if (!isStarted) return
      client.optOut()
      client.reset()
      isStarted = false
    },
    setAcquisitionContext(context: AcquisitionContext, onEmitted?: (eventId: string) => void): void {
      acquisition = createAcquisitionRecord(context)
      if (isStarted) register()
      onFirstOpenEmitted = onEmitted ?? null
    },
  }
}

export type AnalyticsService = ReturnType<typeof createAnalyticsService>

export const analyticsService = createAnalyticsService()
export const { identifyAnalyticsUser, setAnalyticsEnabled } = analyticsService

setEventTracker(analyticsService.trackEvent)
