import { useSyncExternalStore } from 'react'

const MINUTE_MS = 60_000

/** A timer for a later moment would stand still while the machine sleeps. */
function followMinutes(look: () => void): () => void {
  let timer: ReturnType<typeof setTimeout>
  function waitForNext() {
    timer = setTimeout(
      () => {
        waitForNext()
        look()
      },
      MINUTE_MS - (Date.now() % MINUTE_MS),
    )
  }
  waitForNext()
  return () => clearTimeout(timer)
}

/** What is read from the clock, such as the date of today; looks at each full minute, and renders when it has changed. */
export const useClock = <Value extends string | number>(read: () => Value): Value =>
  useSyncExternalStore(followMinutes, read)
