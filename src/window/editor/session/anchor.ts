import type { ChangeDesc } from '@codemirror/state'
import type { NoteSession } from './note-session.ts'

/**
 * A place in the text of a note, for text that comes later. It moves with the words around it, and keeps the note's
 * session until it is released, also when no editor shows the note any more.
 */
export class Anchor {
  /** Null once the note was locked: then no word of it stays in memory. */
  session: NoteSession | null
  at: number
  /** Where text that is inserted exactly here goes: -1 behind the place, 1 before it. */
  side: -1 | 1 = -1

  constructor(session: NoteSession, at: number) {
    this.session = session
    this.at = at
  }

  /** Where it is after these changes. */
  after(changes: ChangeDesc): number {
    return changes.mapPos(this.at, this.side)
  }

  release(): void {
    this.session?.release(this)
  }
}
