import { displayName } from '#core/note-files/note-titles.ts'
import { createBestFew } from '#core/lib/best-few.ts'
import { inTurns } from '#core/lib/in-turns.ts'
import type { NoteRecord } from '#core/note-files/index.ts'

export interface NoteHit {
  path: string
  name: string
}

interface Candidate {
  path: string
  length: number
  rank: number
}

const LIMIT = 8

/**
 * Returns the rank of a match, the best one being 0: the whole name, its start, the start of a word, any part. Null
 * means no match.
 */
function rankName(name: string, words: string): number | null {
  const at = name.indexOf(words)
  if (at < 0) return null
  // The name may include its file extension.
  if (at === 0) return name.length === words.length || name[words.length] === '.' ? 0 : 1
  return /[\s_\-.]/.test(name[at - 1]!) ? 2 : 3
}

const compare = (one: Candidate, other: Candidate) =>
  one.rank - other.rank || one.length - other.length || (one.path < other.path ? -1 : 1)

/** Finds the notes whose names match best. It works in short turns, so that a large vault doesn't block typing. */
export async function searchNoteNames(
  notes: readonly NoteRecord[],
  typed: string,
  onFound: (hits: NoteHit[]) => void,
  isWanted = () => true,
): Promise<void> {
  const words = typed.trim().toLowerCase()
  const best = createBestFew(LIMIT, compare)
  const take = ({ path, isDirectory, name }: NoteRecord) => {
    const rank = isDirectory ? null : rankName(name.toLowerCase(), words)
    if (rank === null) return
    best.take({ path, length: name.length, rank })
  }
  if (words) await inTurns(notes, take, isWanted)
  if (isWanted()) onFound(best.entries.map(({ path }) => ({ path, name: displayName(path) })))
}
