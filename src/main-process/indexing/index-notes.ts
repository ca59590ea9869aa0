import { collectNoteTags, type TaskExclusionSettings } from '#shared/markdown/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { FULL_TEXT_PATH_IS, getTransactionScope, type IndexDatabase, noteFileFailure } from '../database/index.ts'
import { prepareOnFirstUse } from '../database/repositories/prepared.ts'
import { keepTurnShort } from '../vault/files/index.ts'
import { readNoteForIndexing, type ReadNote } from './read-note.ts'
import type { SuggestedTags } from './tag-suggestions.ts'
import { rebuildVoiceSidecar } from './voice-sidecar.ts'

export interface IndexEntry {
  path: string
  title: string
}

interface Options {
  index: IndexDatabase
  getVaultPath(): string | null
  /** Part of the transaction that writes the rows. */
  onWritten(path: string): void
  /** Hears of each note whose rows were rebuilt. */
  onIndexed(path: string, modified: number): void
}

type Note = IndexEntry & ReadNote

/** A note that can be found already, while tags are still to be suggested for it. */
export interface IndexedNote extends IndexEntry {
  /** The file's time; null when the note is to be indexed again at the next start. */
  modified: number | null
}

type Reconciled = ReturnType<IndexDatabase['ingestTaskLinesForNote']>

interface Written {
  note: Note
  /** Null when the note is to be indexed again at the next start. */
  reconciled: Reconciled | null
}

export type NoteIndexer = ReturnType<typeof createNoteIndexer>

/** Their texts are written after this, so the transaction lasts about twice as long. */
const LONGEST_READING_MS = 250

/**
 * Rebuilds what the index holds of notes. Each commit writes out the words collected so far and every page touched, so
 * many notes share one transaction. It lasts several short turns, and ends early when others wait for the database.
 */
export function createNoteIndexer({ index, getVaultPath, onWritten, onIndexed }: Options) {
  const connection = index.getDb()
  const scope = getTransactionScope(connection)
  // Without the full-text table everything but searching still works.
  const sql = prepareOnFirstUse(connection)
  const setIndexed = connection.prepare<[number | null, string]>('UPDATE notes SET indexed_modified = ? WHERE path = ?')

  function report({ title }: IndexEntry, error: unknown): void {
    console.error(`[FTS5] Error indexing ${title}:`, error)
    noteFileFailure(connection, error)
  }

  function read(entry: IndexEntry): Note | null {
    if (isLockedFilePath(entry.path)) return null
    try {
      const note = readNoteForIndexing(entry.path)
      return note && { ...entry, ...note }
    } catch (error) {
      report(entry, error)
      return null
    }
  }

  /** Each of the later steps may fail alone. */
  function attempt(what: string, { title }: Note, step: () => void): boolean {
    try {
      step()
      return true
    } catch (error) {
      console.error(`${what} ${title}:`, error)
      noteFileFailure(connection, error)
      return false
    }
  }

  /** All but the full text; the tasks' changes, or null when the note is to be indexed again at the next start. */
  function writeRows(note: Note, exclusion: TaskExclusionSettings): Reconciled | null {
    const { path, text, modified } = note
    try {
      index.noteSaved(path, modified)
      index.updateBacklinksForNote(path, text, index.getBacklinksPathResolver())
      index.updateTagsForNote(path, collectNoteTags(text))
    } catch (error) {
      report(note, error)
      return null
    }
    attempt('[Embeddings] Error indexing', note, () => onWritten(path))
    attempt('[Voice] Error rebuilding sidecar for', note, () => rebuildVoiceSidecar(index, getVaultPath(), path, text))
    let reconciled: Reconciled | null = null
    attempt('[ActionItems] Error ingesting', note, () => {
      reconciled = index.ingestTaskLinesForNote(path, index.parseTasksFromContent(text, path, exclusion))
    })
    return reconciled
  }

  function writeFullText({ path, title, text }: Note): void {
    const isCurrent = sql('SELECT c1 = ? AND c2 = ? FROM notes_fts_content WHERE c0 = ?').pluck().all(title, text, path)
    if (isCurrent.length === 1 && isCurrent[0] === 1) return
    if (isCurrent.length > 0) sql(`DELETE FROM notes_fts WHERE ${FULL_TEXT_PATH_IS}`).run(path)
    sql('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)').run(path, title, text)
  }

  async function write(entries: readonly IndexEntry[]): Promise<{ taken: number; written: Written[] }> {
    const written: Written[] = []
    const start = performance.now()
    const exclusion = index.loadTaskExclusionSettings()
    let taken = 0
    do {
      const note = read(entries[taken++]!)
      if (note) written.push({ note, reconciled: writeRows(note, exclusion) })
      await keepTurnShort()
    } while (taken < entries.length && performance.now() - start < LONGEST_READING_MS && !scope.isAwaited())
    // Last and together: each savepoint of the steps above would write out the full-text table's collected words.
    for (const one of written) {
      if (!attempt('[FTS5] Error indexing', one.note, () => writeFullText(one.note))) one.reconciled = null
      await keepTurnShort()
    }
    return { taken, written }
  }

  const storeSuggestions = connection.transaction(
    (notes: readonly IndexedNote[], suggested: readonly SuggestedTags[]) => {
      const indexedAt = new Map(notes.map(({ path, modified }) => [path, modified]))
      for (const { path, tags, modified } of suggested) {
        const rejected = new Set(index.getRejectedAutoTags(path))
        index.upsertAutoTags(
          path,
          tags.filter(({ tag }) => !rejected.has(tag)),
        )
        // A note that was saved again meanwhile is indexed again, too.
        if (modified === indexedAt.get(path)) setIndexed.run(modified, path)
      }
    },
  )

  return {
    /** Returns how many notes it took from the front of the list, and which of them can be found now. */
    async indexNotes(entries: readonly IndexEntry[]): Promise<{ taken: number; indexed: IndexedNote[] }> {
      const { taken, written } = await scope.transaction(() => write(entries))
      const indexed = written.map(({ note, reconciled }) => {
        if (reconciled) {
          attempt('[ActionItems] Error ingesting', note, () => index.reportReconciled(note.path, reconciled))
        }
        onIndexed(note.path, note.modified)
        return { path: note.path, title: note.title, modified: reconciled ? note.modified : null }
      })
      return { taken, indexed }
    },
    /** The last step of a note's indexing. */
    storeSuggestions: (notes: readonly IndexedNote[], suggested: readonly SuggestedTags[]): void =>
      storeSuggestions(notes, suggested),
  }
}
