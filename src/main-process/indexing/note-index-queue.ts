import { giveMemoryBack, type Connection } from '../database/index.ts'
import { withLockedFileAccess } from '../vault/files/index.ts'
import type { Checkpoints } from './checkpoints.ts'
import type { EntryToIndex, IndexedNote, NoteIndexer } from './index-notes.ts'
import type { NoteAhead, ReadAhead } from './read-ahead.ts'
import type { SuggestedTags, TagSuggester } from './tag-suggestions.ts'

interface Options {
  connection: Connection
  indexer: Pick<NoteIndexer, 'indexNotes' | 'storeSuggestions'>
  tagger: TagSuggester
  readAhead: ReadAhead
  checkpoints: Checkpoints
}

/** Notes that are locked and written together; more would delay a save of one of them, fewer cost more each. */
const NOTES_AT_ONCE = 400
/** Their suggested tags are stored in one transaction, which takes some 30 ms. */
const NOTES_TAGGED_AT_ONCE = 200
/** Storing tags takes as long as suggesting them, but not for the same notes: neither should wait for the other. */
const REQUESTS_AHEAD = 25

/** More than anybody saves at once. */
const FEW_NOTES = 8
const GATHER_MS = 10
/** A worker for fewer would start when they are done. */
const WORTH_A_WORKER = 400
/** Tags for fewer are suggested sooner than it takes to prepare for them. */
const MANY_NOTES = 2000

const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))

interface Locked extends EntryToIndex {
  release(): void
}

/**
 * Notes that wait to be indexed, in the order in which they came, but what was just written before the rest of a vault;
 * each waits once. They are read from the disk under their own locks, so a save is never indexed half-way.
 */
export class NoteIndexQueue {
  private readonly waiting = new Map<string, string>()
  /** Those that wait and go first. */
  private readonly written = new Map<string, string>()
  private readonly locked: Locked[] = []
  /** Can be found already; what is left to do for them comes after all that cannot. */
  private readonly indexed = new Map<string, IndexedNote>()
  private readonly options: Options
  private draining = false
  /** What is written into the index just now. */
  private writing: Promise<unknown> = Promise.resolve()
  private onComplete: ((many: boolean) => void) | null = null

  constructor(options: Options) {
    this.options = options
  }

  get length(): number {
    return this.written.size + this.waiting.size
  }

  setOnIndexingComplete(callback: (many: boolean) => void): void {
    this.onComplete = callback
  }

  /** Whoever has written a note looks for it at once, however many others wait. */
  addWritten(path: string, title: string): void {
    this.waiting.delete(path)
    this.written.set(path, title)
    this.start()
  }

  add(path: string, title: string): void {
    if (!this.written.has(path)) this.waiting.set(path, title)
    this.start()
  }

  /** For a vault that is left: once this is done, nothing more is written of the notes that have come until now. */
  async forgetAll(): Promise<void> {
    for (const notes of [this.waiting, this.written, this.indexed]) notes.clear()
    await this.writing
    this.indexed.clear()
  }

  private start(): void {
    if (this.draining) return
    this.draining = true
    setImmediate(() => void this.drain())
  }

  private async drain(): Promise<void> {
    const { connection, checkpoints, tagger, readAhead } = this.options
    let count = 0
    let isPrepared = false
    let reading: Promise<Map<string, NoteAhead>> | undefined
    do {
      while (this.length > 0) {
        const ahead = await reading
        const queue = this.written.size > 0 ? this.written : this.waiting
        const batch = firstOf(queue, NOTES_AT_ONCE)
        for (const [path] of batch) queue.delete(path)
        // They stay among those that wait, and may be changed until their turn.
        if (queue === this.waiting)
          reading = this.waiting.size > WORTH_A_WORKER ? readAhead.read(this.nextPaths()) : undefined
        count += batch.length
        // Most of the vault's words can be learned by now, and will be when the last notes are written.
        if (!isPrepared && count > MANY_NOTES && this.length < count / 4) {
          isPrepared = true
          tagger.prepareForMany?.()
        }
        // All locks are asked for at once: one asked for while others are held could wait for their waiters.
        this.writing = Promise.all(
          batch.map(([path, title]) => this.indexUnderLock({ path, title, ahead: ahead?.get(path) })),
        )
        await this.writing
        // A search that is open may have looked for them in vain.
        if (queue === this.written && this.written.size === 0 && this.waiting.size > 0) this.reportComplete(false)
        if (count <= FEW_NOTES) continue
        await nextTurn()
        await checkpoints.wrote(batch.length)
        await this.gather()
      }
      await readAhead.rest()
      // Windows need not wait for the suggestions, and hear of them when they are there.
      this.reportComplete(count > MANY_NOTES)
      await this.suggestTags()
      // Notes may come during this, too, and no other job would take them.
      if (this.length === 0) await Promise.all([checkpoints.end(), tagger.rest?.()])
    } while (this.length > 0)
    this.draining = false
    this.reportComplete(count > MANY_NOTES)
    if (count > MANY_NOTES) void giveMemoryBack(connection)
  }

  private nextPaths(): string[] {
    return firstOf(this.waiting, NOTES_AT_ONCE).map(([path]) => path)
  }

  private reportComplete(many: boolean): void {
    try {
      this.onComplete?.(many)
    } catch (error) {
      console.error('[FTS5] Error reporting the end of indexing:', error)
    }
  }

  private async suggestTags(): Promise<void> {
    const { indexer, tagger, checkpoints } = this.options
    const notes = [...this.indexed.values()]
    const isBulk = notes.length > FEW_NOTES
    const suggesting: Promise<SuggestedTags[]>[] = []

    const askForMore = (from: number) => {
      const some = notes.slice(from, from + NOTES_TAGGED_AT_ONCE)
      const suggested = tagger.suggestTags(some).catch((error) => {
        console.error('[AutoTag] Error suggesting tags:', error)
        return some.map((note) => ({ ...note, tags: [] }))
      })
      suggesting.push(suggested)
      return from + some.length
    }

    for (let stored = 0, asked = 0; stored < notes.length && this.length === 0; stored += NOTES_TAGGED_AT_ONCE) {
      while (asked < notes.length && suggesting.length < REQUESTS_AHEAD) asked = askForMore(asked)
      const suggested = await suggesting.shift()!
      const some = notes.slice(stored, stored + NOTES_TAGGED_AT_ONCE)
      if (!this.indexed.has(some[0]!.path)) return
      // Those that are left when other notes come have their turn again after them.
      for (const { path } of some) this.indexed.delete(path)
      try {
        const storing = indexer.storeSuggestions(some, suggested)
        this.writing = storing.catch(() => {})
        await storing
        if (isBulk) await checkpoints.wrote(some.length)
      } catch (error) {
        console.error('[AutoTag] Error storing tags:', error)
      }
    }
  }

  /** Changed notes come one by one: written together, they take a fraction of the time. */
  private async gather(): Promise<void> {
    for (let waited = 0; waited < GATHER_MS && this.length < NOTES_AT_ONCE; waited++) {
      await new Promise((resolve) => setTimeout(resolve, 1))
    }
  }

  private async indexUnderLock(entry: EntryToIndex): Promise<void> {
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
    const { indexer } = this.options
    const notes = this.locked.splice(0)
    while (notes.length > 0) {
      let taken = notes.length
      try {
        const result = await indexer.indexNotes(notes)
        taken = result.taken
        for (const note of result.indexed) this.indexed.set(note.path, note)
      } catch (error) {
        for (const { title } of notes) console.error(`[FTS5] Error indexing ${title}:`, error)
      }
      for (const { release } of notes.splice(0, taken)) release()
      if (notes.length > 0) await nextTurn()
    }
  }
}

function firstOf<Value>(all: ReadonlyMap<string, Value>, count: number): [path: string, value: Value][] {
  const found: [string, Value][] = []
  for (const entry of all) if (found.push(entry) === count) break
  return found
}
