/** Describes this program to the service. Each process has its own instance id. */
export interface ClientIdentity {
  platform?: string
  userAgent?: string
  arch?: string
  instance?: string
  version?: string
}

let identity: ClientIdentity = {}

/** Call this once when a process starts that uses the service. */
export function configureSyncClientIdentity(given: ClientIdentity): void {
  identity = given
}

export const isValidClientInstance = (id: unknown): id is string => typeof id === 'string' && /^[\w-]{8,80}$/.test(id)

/** Returns a single line of at most 80 characters, or undefined. */
function sanitizeClientLabel(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  return (
    value
      .replace(/[\u0000-\u001f\u007f]/g, '')
      .trim()
      .slice(0, 80) || undefined
  )
}

/** In this order: an Android browser also names Linux, an iPad's also names Mac. */
const SYSTEMS: readonly [RegExp, string][] = [
  [/iphone|ipad/, 'iOS'],
  [/android/, 'Android'],
  [/darwin|mac/, 'macOS'],
  [/win32|win64|windows/, 'Windows'],
  [/linux|x11/, 'Linux'],
]

function detectClientOs(platform = '', userAgent = ''): string {
  const text = `${platform} ${userAgent}`.toLowerCase()
  return SYSTEMS.find(([pattern]) => pattern.test(text))?.[1] ?? 'unknown'
}

export function buildClientHeaders(): Record<string, string> {
  const os = detectClientOs(identity.platform, identity.userAgent)
  const headers = {
    'x-yorv-client-os': os === 'unknown' ? undefined : os,
    'x-yorv-client-platform': sanitizeClientLabel(identity.platform),
    'x-yorv-client-arch': sanitizeClientLabel(identity.arch),
    'x-yorv-client-instance': isValidClientInstance(identity.instance) ? identity.instance : undefined,
    'x-yorv-client-version': sanitizeClientLabel(identity.version),
  }
  return Object.fromEntries(Object.entries(headers).filter((entry): entry is [string, string] => Boolean(entry[1])))
}
