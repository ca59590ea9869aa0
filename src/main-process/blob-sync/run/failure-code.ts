import { TransportError } from '#shared/sync/service/index.ts'

export const failureCodeOf = (error: unknown): string => (error instanceof TransportError ? error.code : 'unknown')

/** Throws the reason of a cancellation. */
export function throwIfCanceled(signal?: AbortSignal): void {
  if (signal?.aborted) throw signal.reason ?? new Error('sync canceled')
}
