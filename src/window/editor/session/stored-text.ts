import { changeBetween } from './change-between.ts'

const lineEnd = /\r\n?|\n/g
const countLines = (text: string) => text.split('\n').length - 1

/** A note's text as its file has it. The editor knows only "\n"; every line keeps the end that it came with. */
export class StoredText {
  readonly stored: string
  /** For the editor. */
  readonly text: string

  constructor(stored: string) {
    this.stored = stored
    this.text = stored.includes('\r') ? stored.replace(lineEnd, '\n') : stored
  }

  /** The edited text as it has to be written. */
  withText(text: string): string {
    const ends = this.stored.includes('\r') ? this.stored.match(lineEnd)! : []
    const usual = ends[0] ?? '\n'
    if (ends.every((end) => end === usual)) return usual === '\n' ? text : text.replaceAll('\n', usual)
    // A file that mixes them: what lies before and behind the change stays as it is.
    const { from, to, insert } = changeBetween(this.text, text)
    const before = countLines(this.text.slice(0, from))
    const behind = before + countLines(insert)
    const shift = countLines(this.text.slice(0, to)) - behind
    let line = -1
    return text.replace(/\n/g, () => {
      line++
      return ends[line < before ? line : line < behind ? Math.max(before - 1, 0) : line + shift]!
    })
  }
}
