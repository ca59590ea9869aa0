import { sha256Hex } from '#shared/sync/sha256.ts'

const token = (pattern: RegExp) => (value: unknown) => {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return pattern.test(text) ? text : 'unknown'
}

/** A short word of the program's own, such as a code; "unknown" for anything that could be a user's text. */
export const normalizeDiagnosticToken = token(/^[a-z\d][\w-]{0,48}$/)
export const normalizeVersionToken = token(/^[a-z\d][\w.+-]{0,31}$/)

export function normalizeRunId(id: unknown): string {
  if (typeof id !== 'string' || id.trim().toLowerCase() === 'unknown') return 'unknown'
  const known = normalizeDiagnosticToken(id)
  return known === 'unknown' ? `hashed-${sha256Hex(`sync-diagnostic-run-id:${id}`).slice(0, 16)}` : known
}

export const hashSyncPath = (path: string): string => sha256Hex(`sync-path:${path}`)

export const hashDiagnosticValue = (kind: 'blob-id' | 'content-hash', value: string): string =>
  value ? sha256Hex(`sync-diagnostic-${kind}:${value}`).slice(0, 32) : 'unknown'

/** Such as "md"; "unknown" for what would tell more than a kind of file. */
export const fileExtensionToken = (path: string): string =>
  /\.([a-z\d]{1,12})$/i.exec(path.split('/').at(-1)!)?.[1]!.toLowerCase() ?? 'unknown'
