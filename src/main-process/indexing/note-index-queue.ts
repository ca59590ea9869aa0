import { getTransactionScope, type Connection } from '../database/index.ts'
import { withLockedFileAccess } from '../vault/files/index.ts'
import type { IndexEntry } from './index-notes.ts'

interface Options {
  connection: Connection
  /** Indexes the first of the notes, as many as fit into one short turn, and answers how many. */
  indexNotes(entries: readonly IndexEntry[]): number
}

/** Notes that are locked and written together; more would hold up the windows, fewer cost more each. */
const NOTES_AT_ONCE = 25

/** More than anybody saves at once. */
const FEW_NOTES = 8
const GATHER_MS = 10

const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))

interface Locked extends IndexEntry {
  release(): void
}

/**
 * Notes that wait to be indexed, in the order in which they came; each waits once. They are read from the disk under
 * their own locks, so a save is never indexed half-way.
 */
export class NoteIndexQueue {
  private readonly waiting = new Map<string, string>()
  private readonly locked: Locked[] = []
  private readonly options: Options
  private draining = false
  private onComplete: (() => void) | null = null

  constructor(options: Options) {
    this.options = options
  }

  get length(): number {
    return this.waiting.size
  }

  setOnIndexingComplete(callback: () => void): void {
    this.onComplete = callback
  }

  add(path: string, title: string): void {
    this.waiting.set(path, title)
    if (this.draining) return
    this.draining = true
    setImmediate(() => void this.drain())
  }

  private async drain(): Promise<void> {
    let indexed = 0
    while (this.waiting.size > 0) {
      const batch = [...take(this.waiting, NOTES_AT_ONCE)]
      indexed += batch.length
      // All locks are asked for at once: one asked for while others are held could wait for somebody who waits for those.
      await Promise.all(batch.map((entry) => this.indexUnderLock(entry)))
      await nextTurn()
      if (indexed > FEW_NOTES) await this.gather()
    }
    this.draining = false
    this.onComplete?.()
  }

  /** A window asks for a whole vault note by note: written together, they take a fraction of the time. */
  private async gather(): Promise<void> {
    for (let waited = 0; waited < GATHER_MS && this.waiting.size < NOTES_AT_ONCE; waited++) {
      await new Promise((resolve) => setTimeout(resolve, 1))
    }
  }

  private async indexUnderLock(entry: IndexEntry): Promise<void> {
    try {
      await withLockedFileAccess([entry.path], () => {
        return new Promise<void>((release) => {
          // The notes whose locks come in the same turn are written together; a locked one holds up none of them.
          if (this.locked.push({ ...entry, release }) === 1) setImmediate(() => void this.writeLocked())
        })
      })
    } catch (error) {
      console.error(`[FTS5] Error indexing ${entry.title}:`, error)
    }
  }

  private async writeLocked(): Promise<void> {
    const { connection, indexNotes } = this.options
    const notes = this.locked.splice(0)
    while (notes.length > 0) {
      let taken = notes.length
      try {
        taken = await getTransactionScope(connection).step(() => indexNotes(notes))
      } catch (error) {
        for (const { title } of notes) console.error(`[FTS5] Error indexing ${title}:`, error)
      }
      for (const { release } of notes.splice(0, taken)) release()
      if (notes.length > 0) await nextTurn()
    }
  }
}

function* take(waiting: Map<string, string>, count: number): Generator<IndexEntry> {
  for (const [path, title] of waiting) {
    if (count-- === 0) return
    waiting.delete(path)
    yield { path, title }
  }
}
