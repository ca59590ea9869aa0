import { EditorView, ViewPlugin } from '@codemirror/view'
import { Vim } from '@replit/codemirror-vim'
import { type } from '../extensions/setup/type-key.ts'

/** The letter before a code tells its base and its longest form. A decimal code has none. */
const kinds = new Map([
  ['o', { base: 8, longest: 3 }],
  ['x', { base: 16, longest: 2 }],
  ['u', { base: 16, longest: 4 }],
  ['U', { base: 16, longest: 8 }],
])
const decimal = { base: 10, longest: 3 }

/** The code that is typed after Ctrl+Q, or null. */
class TypedCode {
  #code: string | null = null
  readonly #view: EditorView

  constructor(view: EditorView) {
    this.#view = view
  }

  begin() {
    this.#code = ''
  }

  update({ selectionSet, docChanged }: { selectionSet: boolean; docChanged: boolean }) {
    if (selectionSet || docChanged) this.#code = null
  }

  /** Returns true if a typed sign belongs to the code. */
  take(sign: string): boolean {
    if (this.#code === null) return false
    if (!this.#code && kinds.has(sign)) {
      this.#code = sign
      return true
    }
    const kind = kinds.get(this.#code[0] ?? '')
    const { base, longest } = kind ?? decimal
    const isDigit = !Number.isNaN(Number.parseInt(sign, base))
    const code = isDigit ? this.#code + sign : this.#code
    const digits = code.slice(kind ? 1 : 0)
    this.#code = isDigit && digits.length < longest ? code : null
    if (this.#code !== null) return true
    const number = Number.parseInt(digits, base)
    const letter = number > 0 && number <= 0x10_ff_ff ? String.fromCodePoint(number) : code
    // Half of a letter can't be saved.
    type(this.#view, (/\p{Surrogate}/u.test(letter) ? code : letter) + (isDigit ? '' : sign))
    return true
  }
}

/** In insert mode, Ctrl+V pastes. Ctrl+Q does what it does in Vim, where both keys are the same. */
export const characterCodes = ViewPlugin.fromClass(TypedCode, {
  provide: (plugin) => EditorView.inputHandler.of((view, _from, _to, text) => view.plugin(plugin)?.take(text) === true),
})

export function typeCodes() {
  Vim.defineAction('typeCode', ({ cm6 }) => cm6.plugin(characterCodes)?.begin())
  Vim.mapCommand('<C-q>', 'action', 'typeCode', {}, { context: 'insert' })
}
