export type IndexingProgress =
  | { state: 'hidden' }
  | { state: 'done' }
  | { state: 'indexing'; done: number; peak: number }

const QUIET = 3000
const SHOW_DONE = 2500

/** Turns the length of the index queue, which is requested repeatedly, into the progress that the user sees. */
export function createIndexingProgress(show: (progress: IndexingProgress) => void) {
  let peak = 0
  let hasSeenWork = false
  let quiet: ReturnType<typeof setTimeout> | undefined
  let hide: ReturnType<typeof setTimeout> | undefined

  function stop() {
    clearTimeout(quiet)
    clearTimeout(hide)
    quiet = undefined
  }
  function finish() {
    quiet = undefined
    hasSeenWork = false
    peak = 0
    show({ state: 'done' })
    hide = setTimeout(() => show({ state: 'hidden' }), SHOW_DONE)
  }
  return {
    stop,
    report(length: number) {
      if (length > 0) {
        stop()
        peak = Math.max(peak, length)
        hasSeenWork = true
        show({ state: 'indexing', done: peak - length, peak })
      } else if (hasSeenWork && !quiet) {
        show({ state: 'indexing', done: peak, peak })
        quiet = setTimeout(finish, QUIET)
      }
    },
  }
}
