/** After a save more of them often follow, and each would be read for nothing. */
const REST_MS = 5000

export interface WaitingNote {
  path: string
  modified: number
}

/** Notes that wait to be read, each once: the one that changed last comes first, but not while it is being written. */
export class WaitingNotes {
  private readonly modifiedBy = new Map<string, number>()
  /** The last changed at the end. A note that changed again stays here, too, until it is come across. */
  private readonly sorted: WaitingNote[] = []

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
    let from = 0
    for (let to = this.sorted.length; from < to;) {
      const middle = (from + to) >> 1
      if (this.sorted[middle]!.modified > modified) to = middle
      else from = middle + 1
    }
    this.sorted.splice(from, 0, note)
  }

  /** Undefined while all that wait were just saved. */
  next(): WaitingNote | undefined {
    const now = Date.now()
    for (let at = this.sorted.length - 1; at >= 0; at--) {
      const note = this.sorted[at]!
      const isCurrent = this.modifiedBy.get(note.path) === note.modified
      // Other clocks, or this one before it was set back, may have given times to come.
      if (isCurrent && Math.abs(now - note.modified) < REST_MS) continue
      if (isCurrent) return note
      this.sorted.splice(at, 1)
    }
  }

  clear(): void {
    this.modifiedBy.clear()
    this.sorted.length = 0
  }

  remove({ path }: WaitingNote): void {
    this.modifiedBy.delete(path)
  }
}
