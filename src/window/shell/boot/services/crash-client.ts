import { APP_VERSION } from '#core/app-version.ts'
import {
  BREADCRUMB_PRIVACY_SCHEMA,
  EVENT_PRIVACY_SCHEMA,
  filterCrashBreadcrumb,
  scrubCrashEvent,
  type CrashReporter,
} from '#core/telemetry/index.ts'
import type { CrashBreadcrumb, CrashEvent } from '#shared/crash-reports/index.ts'

const FRAME = /^\s*at (?:(?:async )?(.*?) \()?(.*?):(\d+):(\d+)\)?$/
const MOST_BREADCRUMBS = 50
/** A window that fails in a loop must not flood anybody. */
const MOST_EVENTS = 50

/** Innermost call last. */
const framesOf = (stack = '') =>
  stack
    .split('\n')
    .flatMap((line) => {
      const [, name, file, row, column] = FRAME.exec(line) ?? []
      return file
        ? [
            {
              function: name,
              filename: file.split('/').at(-1),
              lineno: Number(row),
              colno: Number(column),
              in_app: true,
            },
          ]
        : []
    })
    .reverse()

const exceptionOf = (thrown: unknown) =>
  thrown instanceof Error
    ? { type: thrown.name, value: thrown.message, stacktrace: { frames: framesOf(thrown.stack) } }
    : { type: 'Error', value: String(thrown) }

type Send = (endpoint: string, body: string) => Promise<unknown>

const post: Send = (endpoint, body) =>
  fetch(endpoint, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body,
    keepalive: true,
    credentials: 'omit',
    redirect: 'error',
  })

/** Sends what failed in this window, without a word of the user's. Without an endpoint it does nothing. */
function createCrashClient(endpoint: string | undefined, send: Send = post): Required<CrashReporter> {
  const breadcrumbs: CrashBreadcrumb[] = []
  let sent = 0

  function capture(event: CrashEvent, diagnostics?: unknown) {
    if (!endpoint || sent++ >= MOST_EVENTS) return
    const scrubbed = scrubCrashEvent({
      event_id: crypto.randomUUID().replaceAll('-', ''),
      timestamp: Date.now() / 1000,
      platform: 'javascript',
      environment: 'production',
      release: `Yorv@${APP_VERSION}`,
      tags: { breadcrumb_privacy: BREADCRUMB_PRIVACY_SCHEMA, event_privacy: EVENT_PRIVACY_SCHEMA },
      breadcrumbs: [...breadcrumbs],
      ...(diagnostics !== undefined && { extra: { diagnostics } }),
      ...event,
    })
    send(endpoint, JSON.stringify(scrubbed)).catch(() => {})
  }

  return {
    addBreadcrumb(breadcrumb) {
      const allowed = filterCrashBreadcrumb(breadcrumb)
      if (!allowed) return
      breadcrumbs.push(allowed)
      if (breadcrumbs.length > MOST_BREADCRUMBS) breadcrumbs.shift()
    },
    captureMessage: (message, level, diagnostics) => capture({ message, level }, diagnostics),
    captureException: (error, diagnostics) =>
      capture({ level: 'error', exception: { values: [exceptionOf(error)] } }, diagnostics),
  }
}

export const crashClient = createCrashClient(import.meta.env?.VITE_CRASH_ENDPOINT as string | undefined)
