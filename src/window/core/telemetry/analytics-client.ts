import type { EventProperties } from './track-event.ts'
import { localTextStorage, type TextStorage } from '../platform/text-storage.ts'

/** Sends usage events. It captures nothing by itself: no clicks, no page views, no recordings, no address. */
export interface AnalyticsClient {
  start(): void
  /** Sent with every later event. */
  register(properties: EventProperties): void
  capture(event: string, properties: EventProperties): void
  identify(distinctId: string, properties?: EventProperties): void
  optIn(): void
  optOut(): void
  /** Forgets who the user was. */
  reset(): void
}

interface AnalyticsClientOptions {
  /** The build sets both values. Without them, nothing is ever sent. */
  projectKey?: string
  endpoint?: string
  storage?: TextStorage
  post?(url: string, body: string): Promise<unknown>
}

const DISTINCT_ID = 'yorv.analytics.id'

const postText = (url: string, body: string) =>
  fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body,
    keepalive: true,
    credentials: 'omit',
    redirect: 'error',
  })

function createAnalyticsClient(options: AnalyticsClientOptions): AnalyticsClient {
  const { projectKey, endpoint, storage = localTextStorage, post = postText } = options
  let isAllowed = false
  let registered: EventProperties = {}

  function distinctId(): string {
    const known = storage.get(DISTINCT_ID)
    if (known) return known
    const created = crypto.randomUUID()
    storage.set(DISTINCT_ID, created)
    return created
  }

  function send(event: string, properties: EventProperties) {
    if (!isAllowed || !projectKey || !endpoint) return
    const message = {
      key: projectKey,
      event,
      distinct_id: distinctId(),
      timestamp: new Date().toISOString(),
      properties: { ...registered, ...properties, record_ip: false },
    }
    // An event that is lost is not worth a word to the user.
    post(endpoint, JSON.stringify(message)).catch(() => {})
  }

  return {
    start: () => void (isAllowed = true),
    register: (properties) => void (registered = { ...registered, ...properties }),
    capture: send,
    identify(id, properties = {}) {
      storage.set(DISTINCT_ID, id)
      send('identify', properties)
    },
    optIn: () => void (isAllowed = true),
    optOut: () => void (isAllowed = false),
    reset() {
      registered = {}
      storage.set(DISTINCT_ID, '')
    },
  }
}

const service = {
  projectKey: import.meta.env?.VITE_ANALYTICS_KEY as string | undefined,
  endpoint: import.meta.env?.VITE_ANALYTICS_ENDPOINT as string | undefined,
}

/** Whether this build can send anything at all. */
export const HAS_ANALYTICS = Boolean(service.projectKey && service.endpoint)

export const analyticsClient = createAnalyticsClient(service)
