const PAUSE = 100
const EVERY = 1000

/** Many changes at once are one load, and loads keep a distance. */
export function throttledReload(load: () => unknown) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let last = -Infinity
  function run() {
    timer = undefined
    last = Date.now()
    load()
  }
  return {
    request(): void {
      timer ??= setTimeout(run, Math.max(PAUSE, last + EVERY - Date.now()))
    },
    cancel(): void {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
