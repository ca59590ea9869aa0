import { mapStorageError } from '#shared/sync/binding/index.ts'

/** The code under which a failure is shown. */
export function failureCode(error: unknown): string {
  const code = (error as { code?: unknown } | null)?.code
  if (typeof code === 'string' && /^[\w-]{1,90}$/.test(code)) return code
  return mapStorageError(error) ?? 'sync-unavailable'
}
