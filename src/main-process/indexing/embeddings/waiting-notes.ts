/** A note has to be unchanged for this long: further saves often follow, and would make the work useless. */
const REST_MS = 5000

export interface WaitingNote {
  path: string
  modified: number
}

/**
 * Notes that wait for their embeddings, each once. The note that changed last comes first, unless it was saved just
 * now.
 */
export class WaitingNotes {
  private readonly modifiedBy = new Map<string, number>()
  /**
   * The last change comes last, once `next` has sorted them. If a note changes again, its old entry stays here until
   * `next` meets it.
   */
  private readonly all: WaitingNote[] = []
  private isSorted = true

  get size(): number {
    return this.modifiedBy.size
  }

  has(path: string): boolean {
    return this.modifiedBy.has(path)
  }

  add(note: WaitingNote): void {
    const { path, modified } = note
    if (this.modifiedBy.get(path) === modified) return
    this.modifiedBy.set(path, modified)
    this.isSorted &&= (this.all.at(-1)?.modified ?? modified) <= modified
    this.all.push(note)
  }

  /** Returns undefined if all waiting notes were saved just now. */
  next(): WaitingNote | undefined {
    const now = Date.now()
    if (!this.isSorted) this.all.sort((one, other) => one.modified - other.modified)
    this.isSorted = true
    for (let at = this.all.length - 1; at >= 0; at--) {
      const note = this.all[at]!
      const isCurrent = this.modifiedBy.get(note.path) === note.modified
      // The time may lie in the future if it comes from another clock, or if this clock was set back.
      if (isCurrent && Math.abs(now - note.modified) < REST_MS) continue
      if (isCurrent) return note
      this.all.splice(at, 1)
    }
  }

  clear(): void {
    this.modifiedBy.clear()
    this.all.length = 0
  }

  remove({ path }: WaitingNote): void {
    this.modifiedBy.delete(path)
  }
}
