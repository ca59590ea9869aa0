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
