/** The id of a request that the main process is told to end when the signal is aborted. */
export function endableRequestId(ended: AbortSignal | undefined, end: ((id: string) => void) | undefined): string {
  const id = crypto.randomUUID()
  ended?.addEventListener('abort', () => end?.(id))
  return id
}
