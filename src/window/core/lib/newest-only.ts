/**
 * Distinguishes answers that are still wanted from those that came too late. Each call starts a request, and returns a
 * function that says whether no later one has been started.
 */
export function createNewestOnly(): () => () => boolean {
  let newest = 0
  return () => {
    const call = ++newest
    return () => call === newest
  }
}

/** Does the same for requests that can be cancelled: each call aborts the signal of the previous one. */
export function createNewestRequest(): () => AbortSignal {
  let newest = new AbortController()
  return () => {
    newest.abort()
    newest = new AbortController()
    return newest.signal
  }
}
