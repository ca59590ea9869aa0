import { isAtOrBelow } from '#shared/paths/index.ts'
import { dailyNotesController } from '../daily-notes/daily-notes-controller.ts'
import type { NoteRecord } from '../note-files/note-records.ts'
import { appStore } from '../workspace/app-store.ts'
import { changeBetween, findNote, type NoteListChange } from '../workspace/note-list.ts'
import { serializeCollectionDefinition } from './collection-definition.ts'
import type { CollectionDefinition, CollectionEntry } from './collection-types.ts'
import { inVault } from './definition-files.ts'
import { readCollectionEntry } from './entry-note.ts'

type Files = readonly NoteRecord[]

/** Texts that are read at once. */
const BATCH = 200

/** Finds the notes below a folder, in whatever case its name is written. Lower case for all paths would take long. */
function entryFilesBelow(folder: string): (note: NoteRecord) => boolean {
  const pattern = new RegExp(`^${folder.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')}/[^]*\\.md$`, 'iu')
  return ({ path, isDirectory }) => pattern.test(path) && !isDirectory
}

let notes: Files = []
const filesByFolder = new Map<string, Files>()

/** Null when only a look through all notes can tell. */
function changedFiles(files: Files, folder: string, change: NoteListChange | null): Files | null {
  if (change && 'renamed' in change) {
    const paths = change.renamed.flatMap(({ from, to }) => [from.toLowerCase(), to.toLowerCase()])
    const own = folder.toLowerCase()
    if (paths.some((path) => isAtOrBelow(path, own) || isAtOrBelow(own, path))) return null
  }
  const next = files.flatMap(({ path }) => findNote(notes, path) ?? [])
  if (change && 'added' in change) next.push(...change.added.filter(entryFilesBelow(folder)))
  return next.length === files.length && next.every((file, at) => file === files[at]) ? files : next
}

/**
 * The notes in a collection's folder: the same list until one of them changes. Asked at each change of the note list,
 * it never has to go through all notes again.
 */
export function entryFiles({ folder }: CollectionDefinition): Files {
  const state = appStore.getState()
  if (state.notes !== notes) {
    const change = changeBetween(notes, state.notes)
    notes = state.notes
    for (const [known, files] of filesByFolder) {
      const next = change === undefined ? null : changedFiles(files, known, change)
      if (next) filesByFolder.set(known, next)
      else filesByFolder.delete(known)
    }
  }
  const path = inVault(folder)
  let files = filesByFolder.get(path)
  if (!files) filesByFolder.set(path, (files = notes.filter(entryFilesBelow(path))))
  return files
}

interface ReadEntries {
  definition: string
  /** Null for notes that are no entries. */
  byPath: Map<string, { modified: number; entry: CollectionEntry | null }>
}

const readEntries = new Map<string, ReadEntries>()

/** Newest first. Only notes that have changed are read again. */
export async function loadEntries(definition: CollectionDefinition): Promise<CollectionEntry[]> {
  const files = entryFiles(definition)
  const text = serializeCollectionDefinition(definition)
  const last = readEntries.get(definition.id)
  const known = last?.definition === text ? last.byPath : undefined
  const read: ReadEntries = { definition: text, byPath: new Map() }
  const missing: NoteRecord[] = []
  for (const file of files) {
    const found = known?.get(file.path)
    if (found?.modified === +file.modified) read.byPath.set(file.path, found)
    else missing.push(file)
  }
  for (let at = 0; at < missing.length; at += BATCH) {
    const batch = missing.slice(at, at + BATCH)
    const texts = await dailyNotesController.readContentMap(batch.map(({ path }) => path))
    for (const { path, modified } of batch) {
      const note = texts[path]
      if (note) read.byPath.set(path, { modified: +modified, entry: readCollectionEntry(definition, path, note) })
    }
  }
  readEntries.set(definition.id, read)
  return [...read.byPath.values()]
    .sort((one, other) => other.modified - one.modified)
    .flatMap(({ entry }) => (entry ? [entry] : []))
}
