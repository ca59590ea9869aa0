/** Longer than the usual delay of a save, so that most texts are saved before they need a copy. */
const DELAY = 1500

/** Decides when text that is still unsaved gets a copy. */
export class DelayedCopy {
  #keep: () => void
  #timer: ReturnType<typeof setTimeout> | undefined
  #due = 0

  constructor(keep: () => void) {
    this.#keep = keep
  }

  schedule() {
    if (!this.#timer) {
      this.#timer = setTimeout(this.#keep, DELAY)
      this.#due = performance.now() + 2 * DELAY
    } else if (performance.now() > this.#due) {
      // The browser handles keys before timers. On a slow machine no timer runs while the user types fast.
      this.#keep()
    }
  }

  stop() {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
