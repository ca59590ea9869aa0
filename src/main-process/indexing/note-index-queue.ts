import { withLockedFileAccess } from '../vault/files/index.ts'
import type { Checkpoints } from './checkpoints.ts'
import type { EntryToIndex, IndexedNote, NoteIndexer } from './index-notes.ts'
import type { NotesAhead, ReadAhead } from './read-ahead.ts'
import type { SuggestedTags, TagSuggester } from './tag-suggestions.ts'

interface Options {
  indexer: Pick<NoteIndexer, 'indexNotes' | 'rowsLater' | 'storeSuggestions'>
  tagger: TagSuggester
  readAhead: ReadAhead
  checkpoints: Checkpoints
  /** Whether tags are suggested for a note. */
  getsSuggestions?(path: string): boolean
}

/** Notes that are locked and written together. More would delay a save of one of them, and fewer take longer for each note. */
const NOTES_AT_ONCE = 400
/** The links, tags and tasks of this many new notes are written together. More would appear too long after their notes. */
const NOTES_LINKED_AT_ONCE = 4000

const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))

interface Locked extends EntryToIndex {
  release(): void
}

/**
 * Notes that wait to be indexed, each once. Notes that the user has just written come first, all others in the order in
 * which they were added. Each note is read under the lock of its file, so that no half-written file is indexed.
 */
export class NoteIndexQueue {
  private readonly waiting = new Map<string, string>()
  /** Notes that were just written, which come before those in `waiting`. */
  private readonly written = new Map<string, string>()
  private readonly locked: Locked[] = []
  /** Notes that searches already find. Their tags are suggested once no note waits any more. */
  private readonly indexed = new Map<string, IndexedNote>()
  private readonly options: Options
  /** Settles once no note waits any more; null while there is nothing to do. */
  private draining: Promise<void> | null = null
  /** Whether the notes that are being written are some of many. */
  private areMany = false
  /** Settles once the current notes are written to the index. */
  private writing: Promise<unknown> = Promise.resolve()
  private onComplete: (() => void) | null = null

  constructor(options: Options) {
    this.options = options
  }

  get length(): number {
    return this.written.size + this.waiting.size
  }

  setOnIndexingComplete(callback: () => void): void {
    this.onComplete = callback
  }

  /** Adds a note that Yorv has just written: the user may search for it at once, even while many others wait. */
  addWritten(path: string, title: string): void {
    this.waiting.delete(path)
    this.written.set(path, title)
    this.start()
  }

  add(path: string, title: string): void {
    if (!this.written.has(path)) this.waiting.set(path, title)
    this.start()
  }

  /** Forgets all notes of a vault that is closed. Once this resolves, nothing more is written to the index for them. */
  async forgetAll(): Promise<void> {
    const { rowsLater } = this.options.indexer
    for (const notes of [this.waiting, this.written, this.indexed]) notes.clear()
    rowsLater.forgetAll()
    await this.writing
    this.indexed.clear()
    rowsLater.forgetAll()
  }

  /** Resolves once all notes are indexed, also those that are added meanwhile. */
  async untilDone(): Promise<void> {
    while (this.draining) await this.draining
  }

  private start(): void {
    this.draining ??= nextTurn().then(() => this.drain())
  }

  private async drain(): Promise<void> {
    const { indexer, readAhead, checkpoints } = this.options
    // These notes stay in the queue, and may change before their turn comes.
    const readNext = () => readAhead.read(firstOf(this.waiting, NOTES_AT_ONCE).map(([path]) => path))
    do {
      let ahead: Promise<NotesAhead> | undefined
      while (this.length > 0) {
        const read = this.written.size === 0 ? await (ahead ??= readNext()) : undefined
        const queue = this.written.size > 0 ? this.written : this.waiting
        const batch = firstOf(queue, (queue === this.waiting && read?.size) || NOTES_AT_ONCE)
        for (const [path] of batch) queue.delete(path)
        this.areMany = queue === this.waiting && queue.size > 0
        if (queue === this.waiting) ahead = queue.size > 0 ? readNext() : undefined
        // All locks are requested at once. If one were requested while others are held, two callers could wait for each
        // other.
        this.writing = Promise.all(
          batch.map(([path, title]) => this.indexUnderLock({ path, title, ahead: read?.get(path) })),
        )
        await this.writing
        // An open search may have missed these notes, and searches again.
        if (queue === this.written && this.written.size === 0 && this.waiting.size > 0) this.reportComplete()
        if (indexer.rowsLater.noteCount >= NOTES_LINKED_AT_ONCE) await this.writeRowsLater()
        if (this.waiting.size > 0) await checkpoints.wrote()
        await nextTurn()
      }
      await this.writeRowsLater()
      await readAhead.rest()
      // Windows don't wait for the suggested tags, and get another report once these are stored.
      this.reportComplete()
      await this.suggestTags()
      await checkpoints.end()
    } while (this.length > 0)
    this.draining = null
    this.reportComplete()
  }

  private async writeRowsLater(): Promise<void> {
    const writing = this.options.indexer.rowsLater.write()
    this.writing = writing
    for (const path of await writing) {
      const note = this.indexed.get(path)
      if (note) this.indexed.set(path, { ...note, modified: null })
    }
  }

  private reportComplete(): void {
    try {
      this.onComplete?.()
    } catch (error) {
      console.error('[FTS5] Error reporting the end of indexing:', error)
    }
  }

  private async suggestTags(): Promise<void> {
    const notes = [...this.indexed.values()]
    const groupAt = (from: number) => notes.slice(from, from + NOTES_AT_ONCE)
    let next = this.askForTags(groupAt(0))
    for (let from = 0; from < notes.length && this.length === 0; from += NOTES_AT_ONCE) {
      const suggested = await next
      // While these are stored, the worker finds the next ones.
      next = this.askForTags(groupAt(from + NOTES_AT_ONCE))
      if (!this.indexed.has(notes[from]!.path)) return
      // Notes that stay in the list get their tags after the notes that were added meanwhile.
      for (const { path } of suggested) this.indexed.delete(path)
      this.writing = this.options.indexer
        .storeSuggestions(suggested)
        .catch((error) => console.error('[AutoTag] Error storing tags:', error))
      await this.writing
    }
    // What it has learned takes much memory, and doesn't include the last of so many notes.
    if (notes.length > NOTES_AT_ONCE) await this.options.tagger.close?.()
  }

  private async askForTags(notes: readonly IndexedNote[]): Promise<(IndexedNote & SuggestedTags)[]> {
    const { tagger, getsSuggestions = () => true } = this.options
    const suggested = await tagger.suggestTags(notes.filter(({ path }) => getsSuggestions(path))).catch((error) => {
      console.error('[AutoTag] Error suggesting tags:', error)
      return []
    })
    const tagsOf = new Map(suggested.map(({ path, tags }) => [path, tags]))
    return notes.map((note) => ({ ...note, tags: tagsOf.get(note.path) ?? [] }))
  }

  private async indexUnderLock(entry: EntryToIndex): Promise<void> {
    try {
      await withLockedFileAccess([entry.path], () => {
        return new Promise<void>((release) => {
          // Collects the notes whose locks are granted in the same turn, and writes them together. A note that is still
          // locked delays none of them.
          if (this.locked.push({ ...entry, release }) === 1) setImmediate(() => void this.writeLocked())
        })
      })
    } catch (error) {
      console.error(`[FTS5] Error indexing ${entry.title}:`, error)
    }
  }

  private async writeLocked(): Promise<void> {
    const notes = this.locked.splice(0)
    while (notes.length > 0) {
      let taken = notes.length
      try {
        const result = await this.options.indexer.indexNotes(notes, this.areMany)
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
