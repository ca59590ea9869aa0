import type { ChangeDesc, Text } from '@codemirror/state'

/** The part of a text that edits have touched, known by what is untouched before and behind it. */
export class ChangedPart {
  #before = Infinity
  #behind = Infinity

  add(changes: ChangeDesc) {
    changes.iterChangedRanges((_fromA, _toA, from, to) => {
      this.#before = Math.min(this.#before, from)
      this.#behind = Math.min(this.#behind, changes.newLength - to)
    })
  }

  /** What turns a text of this length, on which all edits were made, into the new one. */
  changeFrom(length: number, doc: Text) {
    if (this.#before === Infinity) return { from: 0, to: 0, insert: '' }
    const to = length - this.#behind
    return { from: this.#before, to, insert: doc.sliceString(this.#before, doc.length - this.#behind) }
  }
}
