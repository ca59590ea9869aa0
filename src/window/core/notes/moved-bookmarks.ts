import { pathBaseName, pathDirName } from '#shared/paths/index.ts'
import { isDiskAway } from '../note-files/disk-away.ts'
import type { NoteRecord } from '../note-files/note-records.ts'
import { appStore } from '../workspace/app-store.ts'
import { bookmarksController } from '../workspace/bookmarks-controller.ts'
import { findNote } from '../workspace/note-list.ts'

/** In milliseconds. The new place of a moved file may be reported before the old one is. */
const SEEN_FOR = 5000

/** Bookmarked notes whose files are gone. */
let gone: NoteRecord[] = []
let arrived: { at: number; notes: readonly NoteRecord[] }[] = []

/**
 * A moved or renamed file keeps its time of change, which files that were made together share. So it also has to keep
 * its name or its folder.
 */
function findMoved({ path, modified }: NoteRecord, bookmarks: readonly string[]): string | undefined {
  const same = arrived.flatMap(({ notes }) =>
    notes.filter((note) => !note.isDirectory && +note.modified === +modified && !bookmarks.includes(note.path)),
  )
  const moved = same.filter((note) => pathBaseName(note.path) === pathBaseName(path))
  const found = moved.length ? moved : same.filter((note) => pathDirName(note.path) === pathDirName(path))
  // One note may have been reported twice.
  const paths = new Set(found.map((note) => note.path))
  return paths.size === 1 ? found[0]!.path : undefined
}

async function followMoved(): Promise<void> {
  const isGone = ({ path }: NoteRecord) => {
    const { notes, bookmarks } = appStore.getState()
    return bookmarks.includes(path) && !findNote(notes, path)
  }
  gone = gone.filter(isGone)
  for (const note of gone) {
    // The other note may be a copy.
    if (!findMoved(note, appStore.getState().bookmarks) || (await isDiskAway(note.path)) || !isGone(note)) continue
    const { bookmarks, setBookmarks } = appStore.getState()
    const moved = findMoved(note, bookmarks)
    if (!moved) continue
    setBookmarks(bookmarks.map((path) => (path === note.path ? moved : path)))
    void bookmarksController.persist()
  }
}

/**
 * Bookmarks follow notes that another program moves or renames. Yorv only hears of a file that is gone and of a new one,
 * so this wraps all changes of the note list that others cause. `findAdded` learns whether a bookmarked note is missing.
 */
export function withBookmarks(
  change: () => void,
  findAdded: (isGone: boolean) => readonly NoteRecord[] = () => [],
): void {
  const { notes, bookmarks } = appStore.getState()
  const before = bookmarks.flatMap((path) => findNote(notes, path) ?? [])
  change()
  const after = appStore.getState().notes
  gone.push(...before.filter(({ path }) => !findNote(after, path)))
  const now = performance.now()
  arrived = [...arrived.filter(({ at }) => now - at < SEEN_FOR), { at: now, notes: findAdded(gone.length > 0) }]
  if (gone.length) void followMoved()
}
