import { mapStorageError } from '#shared/sync/binding/index.ts'
import { FoundationObservationError } from '#shared/sync/tree/index.ts'

/** The code under which a failure is shown. */
export function failureCode(error: unknown): string {
  const code = (error as { code?: unknown } | null)?.code
  if (typeof code === 'string' && /^[\w-]{1,90}$/.test(code)) return code
  return mapStorageError(error) ?? 'sync-unavailable'
}

/** As the store has it. */
export const failureOf = (error: unknown) => ({
  error: failureCode(error),
  errorPath: (error instanceof FoundationObservationError && error.path) || null,
})
