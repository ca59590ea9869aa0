import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'

/** Half a blink. The cursor is visible for this long after each step anyway. */
const SHOWN_MS = 600

/**
 * Delays the cursor's animation until the cursor would be hidden for the first time. The editor restarts the animation
 * with every key, and its first frames take longer than drawing the letter.
 */
export const steadyCursor = ViewPlugin.fromClass(
  class {
    readonly #marks: DOMStringMap
    #timer: ReturnType<typeof setTimeout> | undefined

    constructor({ scrollDOM }: EditorView) {
      this.#marks = scrollDOM.dataset
    }

    update({ transactions, focusChanged }: ViewUpdate) {
      if (focusChanged) this.destroy()
      if (!transactions.some(({ selection }) => selection)) return
      clearTimeout(this.#timer)
      if (this.#marks.cursor !== 'steady') this.#marks.cursor = 'steady'
      this.#timer = setTimeout(() => (this.#marks.cursor = 'blinks'), SHOWN_MS)
    }

    destroy() {
      clearTimeout(this.#timer)
      delete this.#marks.cursor
    }
  },
)
