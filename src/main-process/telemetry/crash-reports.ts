import { randomBytes } from 'node:crypto'
import { parse } from 'node:path'
import { type CrashEvent, scrubCrashEvent } from '#shared/crash-reports/index.ts'
import { fetchService } from '../fetch-service.ts'
import type { WindowKind, WindowReports } from '../shell/window-visibility.ts'

type CrashEnvironment = 'production' | 'development'

export interface MainCrashContext {
  version: string
  environment: CrashEnvironment
  /** "linux", "darwin" or "win32". */
  os: string
  architecture: string
  telemetryId?: string
}

export interface MainCrashEvent extends CrashEvent {
  user?: { id: string }
}

const VERSION = /^\d{1,3}(?:\.\d{1,3}){2}(?:-(?:alpha|beta|rc)(?:\.?\d{1,3})?)?$/
const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i
const ARCHITECTURES = ['x64', 'arm64', 'ia32']
const PROCESSES = ['browser', 'renderer', 'gpu-process', 'utility']
const WINDOW_KINDS = ['main', 'quick-capture', 'task-capture', 'jot', 'task-modal']
const WINDOW_ACTIONS = [
  'startup',
  'tray',
  'notification',
  'shortcut',
  'show',
  'visible',
  'renderer-gone',
  'load-failed',
]

/** The event as it may leave the machine: scrubbed, and with what is known of the program itself. */
function prepareMainCrashEvent(event: CrashEvent, context: MainCrashContext): MainCrashEvent {
  const { release: _release, ...scrubbed } = scrubCrashEvent(event)
  const { version, environment, os, architecture, telemetryId } = context
  const given = event.tags ?? {}
  const allowed = (name: string, values: string[]) => (values.includes(given[name]!) ? { [name]: given[name]! } : {})
  return {
    ...scrubbed,
    ...(VERSION.test(version) && { release: `Yorv@${version}` }),
    environment,
    tags: {
      ...scrubbed.tags,
      product: 'yorv_desktop',
      os_family: os,
      ...(ARCHITECTURES.includes(architecture) && { architecture }),
      'event.process': event.platform === 'javascript' ? 'renderer' : 'browser',
      ...allowed('event.process', PROCESSES),
      ...allowed('window_kind', WINDOW_KINDS),
      ...allowed('window_action', WINDOW_ACTIONS),
    },
    ...(environment === 'production' && telemetryId && UUID.test(telemetryId) && { user: { id: telemetryId } }),
  }
}

const FRAME = /^\s*at (?:(?:async )?(.*?) \()?(.*?):(\d+):(\d+)\)?$/

/** Innermost call last. */
function framesOf({ stack = '' }: Error) {
  return stack
    .split('\n')
    .flatMap((line) => {
      const [, name, file, row, column] = FRAME.exec(line) ?? []
      if (!file) return []
      const inApp = !file.startsWith('node:') && !file.includes('node_modules')
      return [{ function: name, module: parse(file).name, lineno: Number(row), colno: Number(column), in_app: inApp }]
    })
    .reverse()
}

/** An error with its causes. */
function exceptionsOf(thrown: unknown, type: string, handled: boolean) {
  const values = []
  for (
    let error = thrown;
    error !== undefined && values.length < 5;
    error = error instanceof Error ? error.cause : undefined
  ) {
    values.push(
      error instanceof Error
        ? {
            type: error.name,
            value: error.message,
            stacktrace: { frames: framesOf(error) },
            mechanism: { handled, type },
          }
        : { type: 'Error', value: String(error), mechanism: { handled, type } },
    )
  }
  return values
}

export interface CrashReportOptions {
  endpoint: string | undefined
  getContext(): MainCrashContext
  send?: (endpoint: string, event: MainCrashEvent) => Promise<unknown>
}

const sendEvent = (endpoint: string, event: MainCrashEvent) =>
  fetchService(endpoint, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(event),
    signal: AbortSignal.timeout(10_000),
  })

/** A program that fails in a loop must not flood anybody. */
const MOST_REPORTS = 50

/** Reports crashes without a word of the user's. Without an endpoint it does nothing. */
export function createCrashReports({ endpoint, getContext, send = sendEvent }: CrashReportOptions) {
  let sent = 0
  let windowTags: Record<string, string> = {}

  function capture(error: unknown, { type = 'generic', handled = true, tags = {} } = {}) {
    if (!endpoint || sent++ >= MOST_REPORTS) return
    try {
      const event: CrashEvent = {
        event_id: randomBytes(16).toString('hex'),
        timestamp: Date.now() / 1000,
        platform: 'node',
        level: handled ? 'error' : 'fatal',
        exception: { values: exceptionsOf(error, type, handled) },
        tags: { ...windowTags, ...tags },
      }
      void send(endpoint, prepareMainCrashEvent(event, getContext())).catch(() => {})
    } catch {
      // Reporting a failure must never become another one.
    }
  }

  return {
    captureUncaught: (error: unknown, type: string) => capture(error, { type, handled: false }),
    setCrashWindowState(kind: WindowKind, action: string) {
      windowTags = { window_kind: kind, window_action: action }
    },
    reportDesktopError: (code: string, kind?: WindowKind) =>
      capture(new Error(code), { tags: kind ? { window_kind: kind } : {} }),
  } satisfies WindowReports & Record<string, unknown>
}
