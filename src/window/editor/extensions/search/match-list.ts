import type { SearchQuery } from '@codemirror/search'
import type { EditorState } from '@codemirror/state'

/** Longer work at once would be felt while typing. */
const sliceTime = 6

/** Finds all matches of a query in short turns, so that a long note never blocks the window. */
export class MatchList {
  readonly #found: { from: number; to: number }[] = []
  readonly #cursor: Iterator<{ from: number; to: number }>
  readonly #onComplete: () => void
  #timer: ReturnType<typeof setTimeout> | undefined
  isComplete = false

  constructor(state: EditorState, query: SearchQuery, onComplete: () => void) {
    this.#cursor = query.getCursor(state)
    this.#onComplete = onComplete
  }

  readonly search = () => {
    const end = performance.now() + sliceTime
    while (performance.now() < end) {
      const next = this.#cursor.next()
      if (next.done) {
        this.isComplete = true
        this.#onComplete()
        return
      }
      const { from, to } = next.value
      this.#found.push({ from, to })
    }
    this.#timer = setTimeout(this.search)
  }

  stop() {
    clearTimeout(this.#timer)
  }

  get total() {
    return this.#found.length
  }

  /** The place, counted from 1, of the last match that holds a position; 0 when none does. */
  placeOf(position: number): number {
    let low = 0
    let high = this.#found.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.#found[middle]!.from <= position) low = middle + 1
      else high = middle
    }
    return low && this.#found[low - 1]!.to >= position ? low : 0
  }
}
