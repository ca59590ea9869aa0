import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'

/** Half a blink: for so long the cursor is seen after each step anyway. */
const SHOWN_MS = 600

/**
 * The editor starts the blinking anew with every key, and the first frames of an animation cost more than the letter.
 * So there is none until the cursor would be hidden for the first time; from there the style sheet lets it go on.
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
