import { changesBetween, type TextChange } from './text-changes.ts'

const lineEnd = /\r\n?|\n/
const everyLineEnd = new RegExp(lineEnd, 'g')
const byteOrderMark = '\uFEFF'

/**
 * A note's text as its file has it. Editors see only "\n" and no byte order mark; written back, every line
 * that was not touched keeps its bytes.
 */
export class StoredText {
  readonly stored: string
  /** For editing. */
  readonly text: string

  constructor(stored: string) {
    this.stored = stored
    const text = stored.startsWith(byteOrderMark) ? stored.slice(1) : stored
    this.text = text.includes('\r') ? text.replace(everyLineEnd, '\n') : text
  }

  /** The edited text as it has to be written. The changes that led to it tell best what was not touched. */
  withText(text: string, getChanges = () => changesBetween(this.text, text)): string {
    const { stored } = this
    const start = stored.startsWith(byteOrderMark) ? 1 : 0
    if (!stored.includes('\r')) return stored.slice(0, start) + text
    let written = ''
    /** How far the old text has been dealt with, in both of its forms. */
    let at = 0
    let storedAt = start
    for (const { from, to, insert } of getChanges().flatMap(this.#smallest)) {
      const storedFrom = this.#behind(storedAt, from - at)
      written += stored.slice(storedAt, storedFrom)
      written += insert.includes('\n') ? insert.replaceAll('\n', this.#lineEndAt(storedFrom)) : insert
      storedAt = this.#behind(storedFrom, to - from)
      at = to
    }
    return stored.slice(0, start) + written + stored.slice(storedAt)
  }

  /** Reduces a change to the part that differs, since a whole line may have been replaced by a similar one. */
  #smallest = ({ from, to, insert }: TextChange): TextChange[] =>
    changesBetween(this.text.slice(from, to), insert).map((change) => ({
      from: from + change.from,
      to: from + change.to,
      insert: change.insert,
    }))

  /** The place in the file so many characters of the text later. */
  #behind(from: number, length: number): number {
    let end = from + length
    for (let at = this.stored.indexOf('\r\n', from); at >= 0 && at < end; at = this.stored.indexOf('\r\n', at + 2))
      end++
    return end
  }

  /**
   * Returns the line end for new lines, which is that of the line in which they were written. The last line has none,
   * so the line before it counts.
   */
  #lineEndAt(place: number): string {
    const { stored } = this
    const ends = stored.slice(place).match(lineEnd) ?? stored.slice(0, place).match(everyLineEnd)!
    return ends.at(-1)!
  }
}
