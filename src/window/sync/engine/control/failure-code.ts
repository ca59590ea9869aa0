import { EDITOR_SAVE_REQUIRED } from '#core/note-files/index.ts'
import { mapStorageError } from '#shared/sync/binding/index.ts'
import { FoundationObservationError } from '#shared/sync/tree/index.ts'
import type { FoundationHttpError } from '../protocol/index.ts'

/** The code under which a failure is shown. */
export function failureCode(error: unknown): string {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
  // The codes of databases and files mean nothing to users.
  const storageFailure = mapStorageError(error)
  if (storageFailure) return storageFailure
  if (typeof code === 'string' && /^[\w-]{1,90}$/.test(code)) return code
  if (message === EDITOR_SAVE_REQUIRED) return message
  return 'sync-unavailable'
}

/** Returns the fields of the store that describe a failure. */
export const failureOf = (error: unknown) => ({
  error: failureCode(error),
  errorPath: (error instanceof FoundationObservationError && error.path) || null,
})

const TOO_MANY_REQUESTS = 429
const LONGEST_PAUSE = 60_000

/** Whether the service only wants a pause, so short that the user need not know of it. */
export function isShortPause(error: unknown): boolean {
  const { status, retryAfterMs } = (error ?? {}) as Partial<FoundationHttpError>
  return status === TOO_MANY_REQUESTS && typeof retryAfterMs === 'number' && retryAfterMs <= LONGEST_PAUSE
}
