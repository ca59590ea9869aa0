import { Prec } from '@codemirror/state'
import { EditorView, ViewPlugin } from '@codemirror/view'
import { getCM } from '@replit/codemirror-vim'

/** Returns the letter or digit that a key types without an input method. */
function plainKey({ code, shiftKey }: KeyboardEvent): string | undefined {
  const [, letter, digit] = /^(?:Key([A-Z])|Digit(\d))$/.exec(code) ?? []
  return shiftKey ? letter : (letter?.toLowerCase() ?? digit)
}

/** Ends what is being composed, so that the input method begins a new word with the next key. */
function endComposition({ contentDOM, scrollDOM }: EditorView) {
  const { parentElement, nextSibling } = scrollDOM
  scrollDOM.remove()
  parentElement?.insertBefore(scrollDOM, nextSibling)
  contentDOM.focus({ preventScroll: true })
  contentDOM.dispatchEvent(new CompositionEvent('compositionend'))
}

/**
 * Outside of insert mode, an input method that is still on composes words from the keys of commands. The vim layer takes
 * only a word's first letter for a command, if it is a Latin one, and lets the rest be written into the note.
 */
class InputMethod {
  /** Whether the last key was pressed for a command. What is composed from it is written nowhere. */
  #isCommand = false
  /** Whether the command needs what is composed: "r" and "f" take any letter, and signs are known only then. */
  #takesText = false
  readonly #view: EditorView

  constructor(view: EditorView) {
    this.#view = view
  }

  press(event: KeyboardEvent) {
    const vim = getCM(this.#view)?.state.vim
    this.#isCommand = event.key === 'Process' && vim?.insertMode === false
    const key = vim?.expectLiteralNext ? undefined : plainKey(event)
    this.#takesText = this.#isCommand && !key
    if (this.#isCommand && key) this.#handle(key)
  }

  /** Takes the text that the user has chosen. */
  take(text: string | null): boolean {
    if (!text || !this.#takesText) return false
    this.#takesText = false
    // Chinese input methods write a wide ":".
    this.#handle([...text.normalize('NFKC')][0]!)
    if (this.#view.composing) endComposition(this.#view)
    return true
  }

  /** Returns true if a text must not be written. */
  refuses(): boolean {
    if (!this.#isCommand || getCM(this.#view)?.curOp?.isVimOp) return false
    if (!this.#takesText) endComposition(this.#view)
    return true
  }

  #handle(key: string) {
    getCM(this.#view)?.state.vimPlugin.handleKey(new KeyboardEvent('keydown', { key }), this.#view)
  }
}

const inputMethod = ViewPlugin.fromClass(InputMethod, {
  eventHandlers: {
    keydown(event) {
      this.press(event)
    },
    beforeinput({ data, isComposing }) {
      return !isComposing && this.take(data)
    },
    compositionend({ data }) {
      this.take(data)
    },
  },
  provide: (plugin) => Prec.highest(EditorView.inputHandler.of((view) => view.plugin(plugin)?.refuses() === true)),
})

export const composeNoCommands = Prec.highest(inputMethod)
