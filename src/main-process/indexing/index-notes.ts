import { isLockedFilePath } from '#shared/paths/index.ts'
import { FULL_TEXT_PATH_IS, type IndexDatabase } from '../database/index.ts'
import { extractIndexTags } from './note-tags.ts'
import { readNoteForIndexing, type ReadNote } from './read-note.ts'
import { rebuildVoiceSidecar } from './voice-sidecar.ts'

export interface IndexEntry {
  path: string
  title: string
}

export interface TagSuggester {
  /** Suggested tags for a note's text, the best first. */
  (text: string, title: string, path: string): { tag: string; source: string; confidence: number }[]
}

interface Options {
  index: IndexDatabase
  getVaultPath(): string | null
  suggestTags: TagSuggester
  /** Hears of each note whose rows were rebuilt. */
  onIndexed(path: string): void
}

type Note = IndexEntry & ReadNote

/** So much text takes the full-text table some 8 ms, which nobody notices. */
const TEXT_IN_A_TURN = 80_000

/**
 * Rebuilds what the index holds of some notes, in one transaction for as many as one short turn can take. Answers how
 * many it took from the front of the list.
 */
export function createNoteIndexer({ index, getVaultPath, suggestTags, onIndexed }: Options) {
  const connection = index.getDb()
  const fullTextRow = connection.prepare<[string], number>('SELECT id FROM notes_fts_content WHERE c0 = ?').pluck()
  const removeFullText = connection.prepare<[string]>(`DELETE FROM notes_fts WHERE ${FULL_TEXT_PATH_IS}`)
  const insertFullText = connection.prepare<[string, string, string]>(
    'INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)',
  )
  const setIndexed = connection.prepare<[number, string]>('UPDATE notes SET indexed_modified = ? WHERE path = ?')

  const report = ({ title }: IndexEntry, error: unknown) => console.error(`[FTS5] Error indexing ${title}:`, error)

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
      return false
    }
  }

  type Reconciled = ReturnType<IndexDatabase['ingestTaskLinesForNote']>

  /** All but the full text; the tasks' changes, or null when the note is to be indexed again at the next start. */
  function writeRows(note: Note): Reconciled | null {
    const { path, title, text } = note
    try {
      index.updateBacklinksForNote(path, text, index.getBacklinksPathResolver())
      index.updateTagsForNote(path, extractIndexTags(text))
    } catch (error) {
      report(note, error)
      return null
    }
    attempt('[Voice] Error rebuilding sidecar for', note, () => rebuildVoiceSidecar(index, getVaultPath(), path, text))
    attempt('[AutoTag] Error for', note, () => {
      const rejected = new Set(index.getRejectedAutoTags(path))
      const suggestions = suggestTags(text, title, path).filter(({ tag }) => !rejected.has(tag))
      if (suggestions.length > 0) index.upsertAutoTags(path, suggestions)
    })
    let reconciled: Reconciled | null = null
    attempt('[ActionItems] Error ingesting', note, () => {
      reconciled = index.ingestTaskLinesForNote(path, index.parseTasksFromContent(text, path))
    })
    return reconciled
  }

  const write = connection.transaction((notes: Note[]) => {
    const reconciled = notes.map(writeRows)
    // Last and together: each savepoint of the steps above would write out the full-text table's collected words.
    for (const { path, title, text } of notes) {
      if (fullTextRow.get(path) !== undefined) removeFullText.run(path)
      insertFullText.run(path, title, text)
    }
    for (const [at, { path, modified }] of notes.entries()) if (reconciled[at]) setIndexed.run(modified, path)
    return reconciled
  })

  return (entries: readonly IndexEntry[]): number => {
    const notes: Note[] = []
    let taken = 0
    for (let length = 0; taken < entries.length && length < TEXT_IN_A_TURN; taken++) {
      const note = read(entries[taken]!)
      if (!note) continue
      notes.push(note)
      length += note.text.length
    }
    if (notes.length === 0) return taken
    let reconciled: (Reconciled | null)[]
    try {
      reconciled = write(notes)
    } catch (error) {
      for (const note of notes) report(note, error)
      return taken
    }
    for (const [at, note] of notes.entries()) {
      const result = reconciled[at]
      if (result) attempt('[ActionItems] Error ingesting', note, () => index.reportReconciled(note.path, result))
      onIndexed(note.path)
    }
    return taken
  }
}
