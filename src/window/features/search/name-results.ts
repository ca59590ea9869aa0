import { createBestFew } from '#core/lib/best-few.ts'
import { inTurns } from '#core/lib/in-turns.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { compareFileResults, type SearchSort } from '#core/search/index.ts'
import { isAtOrBelow, isLockedFilePath } from '#shared/paths/index.ts'
import { foldSearchText } from '#shared/search/index.ts'

const LIMIT = 50

export interface NameQuery {
  query: string
  sort: SearchSort
  passes(note: NoteRecord): boolean
  /** Their files may be listed. */
  unlockedRoots: readonly string[]
}

/** Who looks for a name may leave out its apostrophes. */
const nameText = (name: string) => foldSearchText(name).replaceAll("'", '')

/** The best files with the query in their name, and how many there are. A large vault is read in turns, so that typing goes on. */
export async function findByName(
  notes: readonly NoteRecord[],
  { query, sort, passes, unlockedRoots }: NameQuery,
  isWanted?: () => boolean,
): Promise<{ files: NoteRecord[]; total: number }> {
  const wanted = nameText(query)
  const best = createBestFew<NoteRecord>(LIMIT, (one, other) => compareFileResults(one, other, sort, query))
  const isHidden = (path: string) => isLockedFilePath(path) && !unlockedRoots.some((root) => isAtOrBelow(path, root))
  const take = (note: NoteRecord) => {
    if (note.isDirectory || !nameText(note.name).includes(wanted)) return
    if (!isHidden(note.path) && passes(note)) best.take(note)
  }
  await inTurns(notes, take, isWanted)
  return { files: best.entries, total: best.total }
}
