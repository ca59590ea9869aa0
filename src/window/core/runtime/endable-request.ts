/** Returns an id for a request. When the signal is aborted, the main process is asked to end this request. */
export function endableRequestId(ended: AbortSignal | undefined, end: ((id: string) => void) | undefined): string {
  const id = crypto.randomUUID()
  ended?.addEventListener('abort', () => end?.(id))
  return id
}
