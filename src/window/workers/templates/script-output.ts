import type { TemplateCursor } from './messages.ts'

/** An endless loop that writes would take all memory before its time is up. */
const MOST_CHARACTERS = 5_000_000
const MOST_LINES = 1000

/** What a run has written so far. */
export class ScriptOutput {
  text = ''
  readonly cursors: TemplateCursor[] = []
  readonly logs: string[] = []

  readonly emit = (value: unknown): void => {
    this.text += String(value ?? '')
    if (this.text.length > MOST_CHARACTERS) throw new Error('The template writes too much text')
  }

  readonly log = (...values: unknown[]): void => {
    if (this.logs.length >= MOST_LINES) throw new Error('The template logs too many lines')
    this.logs.push(values.map((value) => (typeof value === 'string' ? value : JSON.stringify(value))).join(' '))
  }

  /** The mark shows the window where the caret is to go. */
  markCursor(order: number): string {
    this.cursors.push({ index: this.text.length, order })
    return `<%CURSOR_${order}%>`
  }
}
