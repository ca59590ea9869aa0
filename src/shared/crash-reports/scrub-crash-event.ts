/**
 * What may leave the machine in a crash report: kinds of errors, fixed codes, names and lines of functions, and the
 * outcome of sync runs. Each event is built anew from these, so a field that nobody thought of cannot slip through.
 */
export const BREADCRUMB_PRIVACY_SCHEMA = 'yorv-breadcrumb-privacy/v1'
export const EVENT_PRIVACY_SCHEMA = 'yorv-event-privacy/v2'

export interface CrashBreadcrumb {
  category?: string
  level?: string
  message?: string
  data?: unknown
}

export interface CrashEvent {
  release?: string
  environment?: string
  event_id?: string
  level?: string
  platform?: string
  timestamp?: number
  message?: string
  exception?: { values?: unknown[] }
  breadcrumbs?: unknown[]
  extra?: Record<string, unknown>
  tags?: Record<string, string>
}

const set = (text: string): ReadonlySet<unknown> => new Set(text.split(' '))

const RUN_RESULTS = 'success partial failed skipped timeout canceled interrupted duplicate'
const ALLOWED_TEXTS = set(
  `desktop mobile unknown manual user-write startup remote-event ${RUN_RESULTS} prepare scan-local-before-pull ` +
    'pull-remote confirm-bulk-delete apply-remote-to-local resolve-conflicts scan-local-before-push ' +
    'push-local-to-remote state-sync finalize',
)
const RUN_MESSAGES: ReadonlySet<unknown> = new Set(RUN_RESULTS.split(' ').map((result) => `sync ${result}`))
const EVENT_MESSAGES: ReadonlySet<unknown> = new Set(
  RUN_RESULTS.split(' ')
    .slice(1)
    .map((result) => `sync_run_${result}`),
)
const LEVELS = set('fatal error warning info debug log')
const BREADCRUMB_LEVELS = set('info warning error')
const ENVIRONMENTS = set('production development test')
/** Scripts of windows, the main process, and crashes below both. */
const PLATFORMS = set('javascript node native')
const ERROR_TYPES = set('Error TypeError RangeError ReferenceError SyntaxError URIError AggregateError')
const ERROR_CODES = set(
  'database_busy editor_range_out_of_bounds desktop_window_not_ready desktop_renderer_gone desktop_gpu_gone ' +
    'desktop_window_load_failed',
)
/** These entries could contain addresses and texts of the user. */
const DROPPED_CATEGORIES = set('console fetch http xhr net')

const IDENTIFIER = /^[A-Za-z_$][\w.$<>-]{0,79}$/
const SAFE_KEY = /^[A-Za-z]\w{0,79}$/
const SENSITIVE_KEY = /(?:^|_)(?:content|email|id|name|path|title|token|url|vault)(?:_|$)/i
const RELEASE =
  /^(?:Yorv|yorv-desktop|yorv-mobile)@\d{1,3}(?:\.\d{1,3}){2}(?:-(?:alpha|beta|rc)(?:\.?\d{1,3})?)?(?:\+\d{1,9})?$/
const EVENT_ID = /^[0-9a-f]{32}$/

const BUSY = 'This database connection is busy executing a query'
const BUSY_CALL = /^Error invoking remote method 'runtime:db:(?:run|query|execute|batch)': TypeError: /
const OUT_OF_RANGE = /^Position \d+ is out of range for changeset of length \d+$/

function crashErrorCode(text: unknown): string | undefined {
  if (typeof text !== 'string') return undefined
  if (text.replace(BUSY_CALL, '') === BUSY) return 'database_busy'
  if (OUT_OF_RANGE.test(text)) return 'editor_range_out_of_bounds'
  return ERROR_CODES.has(text) ? text : undefined
}

type Fields = Record<string, unknown>
const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {})
const isFinite = (value: unknown) => Number.isFinite(value)
const isBoolean = (value: unknown) => typeof value === 'boolean'
const follows = (rule: RegExp) => (value: unknown) => typeof value === 'string' && rule.test(value)
const isOneOf = (allowed: ReadonlySet<unknown>) => (value: unknown) => allowed.has(value)

/** The named fields of a record whose values pass their test. */
function pick(from: unknown, rules: Record<string, (value: unknown) => boolean>): Fields {
  const fields = fieldsOf(from)
  return Object.fromEntries(
    Object.entries(rules).flatMap(([key, allows]) => (allows(fields[key]) ? [[key, fields[key]]] : [])),
  )
}

export function scrubDiagnostics(value: unknown, depth = 0): unknown {
  if (depth > 6) return '[redacted]'
  if (value === null || typeof value === 'boolean') return value
  if (typeof value === 'number') return Number.isFinite(value) ? value : 0
  if (typeof value === 'string') return ALLOWED_TEXTS.has(value) ? value : '[redacted]'
  if (Array.isArray(value)) return value.slice(0, 100).map((item) => scrubDiagnostics(item, depth + 1))
  if (typeof value !== 'object') return undefined
  const kept: Fields = {}
  for (const [key, item] of Object.entries(value)) {
    if (!SAFE_KEY.test(key) || SENSITIVE_KEY.test(key)) continue
    const scrubbed = scrubDiagnostics(item, depth + 1)
    if (scrubbed !== undefined) kept[key] = scrubbed
  }
  return kept
}

const FRAME_RULES = {
  function: follows(IDENTIFIER),
  module: follows(IDENTIFIER),
  lineno: isFinite,
  colno: isFinite,
  in_app: isBoolean,
}

function scrubStackTrace(stacktrace: unknown): { frames: Fields[] } | undefined {
  const { frames } = fieldsOf(stacktrace)
  return Array.isArray(frames) ? { frames: frames.slice(0, 100).map((frame) => pick(frame, FRAME_RULES)) } : undefined
}

function scrubExceptionValue(value: unknown): Fields {
  const exception = fieldsOf(value)
  const stacktrace = scrubStackTrace(exception.stacktrace)
  return {
    type: ERROR_TYPES.has(exception.type) ? exception.type : 'Error',
    value: crashErrorCode(exception.value) ?? '[redacted]',
    ...(stacktrace && { stacktrace }),
    ...(isRecord(exception.mechanism) && {
      mechanism: pick(exception.mechanism, { handled: isBoolean, type: follows(IDENTIFIER) }),
    }),
  }
}

function scrubBreadcrumb({ level, message, data }: Fields): CrashBreadcrumb {
  return {
    category: 'sync.run',
    level: BREADCRUMB_LEVELS.has(level) ? (level as string) : 'info',
    message: RUN_MESSAGES.has(message) ? (message as string) : 'sync unknown',
    data: scrubDiagnostics(data),
  }
}

const EVENT_RULES = {
  release: follows(RELEASE),
  environment: isOneOf(ENVIRONMENTS),
  event_id: follows(EVENT_ID),
  level: isOneOf(LEVELS),
  platform: isOneOf(PLATFORMS),
  timestamp: isFinite,
}

export function scrubCrashEvent(event: CrashEvent): CrashEvent {
  const thrown = fieldsOf(event.exception).values
  const exceptions = Array.isArray(thrown) ? thrown : null
  const errorCode = exceptions?.map((value) => crashErrorCode(fieldsOf(value).value)).find(Boolean)
  const diagnostics = fieldsOf(event.extra).diagnostics
  return {
    ...pick(event, EVENT_RULES),
    message: EVENT_MESSAGES.has(event.message) ? event.message : 'application_error',
    ...(exceptions && { exception: { values: exceptions.slice(0, 20).map(scrubExceptionValue) } }),
    ...(Array.isArray(event.breadcrumbs) && {
      breadcrumbs: event.breadcrumbs
        .map(fieldsOf)
        .filter(({ category }) => category === 'sync.run')
        .map(scrubBreadcrumb),
    }),
    ...(diagnostics !== undefined && { extra: { diagnostics: scrubDiagnostics(diagnostics) } }),
    tags: {
      ...(errorCode && { error_code: errorCode }),
      breadcrumb_privacy: BREADCRUMB_PRIVACY_SCHEMA,
      event_privacy: EVENT_PRIVACY_SCHEMA,
    },
  }
}

export function filterCrashBreadcrumb<Breadcrumb extends CrashBreadcrumb>(breadcrumb: Breadcrumb): Breadcrumb | null {
  return DROPPED_CATEGORIES.has(breadcrumb.category?.trim().toLowerCase()) ? null : breadcrumb
}
