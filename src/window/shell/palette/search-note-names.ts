import { displayName } from '#core/services/note-titles.ts'
import { inTurns } from '#core/services/in-turns.ts'
import type { NoteRecord } from '#core/services/index.ts'

export interface NoteHit {
  path: string
  name: string
}

const LIMIT = 8

/** Smaller is better: the name itself, its start, the start of a word, anywhere; null for no match. */
export function rankName(name: string, words: string): number | null {
  const at = name.indexOf(words)
  if (at < 0) return null
  if (at === 0) return name.length === words.length ? 0 : 1
  return /[\s_\-./]/.test(name[at - 1]!) ? 2 : 3
}

/** The notes whose names fit best. A large vault is read in turns, so that typing goes on. */
export async function searchNoteNames(
  notes: readonly NoteRecord[],
  typed: string,
  onFound: (hits: NoteHit[]) => void,
  isWanted = () => true,
): Promise<void> {
  const words = typed.trim().toLowerCase()
  const best: (NoteHit & { rank: number })[] = []
  const isBefore = (one: NoteHit & { rank: number }, other: NoteHit & { rank: number }) =>
    one.rank - other.rank || one.name.length - other.name.length || (one.path < other.path ? -1 : 1)
  const take = ({ path, isDirectory, name: stored }: NoteRecord) => {
    if (isDirectory || !stored.toLowerCase().includes(words)) return
    const name = displayName(path)
    const rank = rankName(name.toLowerCase(), words)
    if (rank === null) return
    const hit = { path, name, rank }
    if (best.length === LIMIT && isBefore(best.at(-1)!, hit) < 0) return
    best.splice(best.findLastIndex((other) => isBefore(other, hit) < 0) + 1, 0, hit)
    best.length = Math.min(best.length, LIMIT)
  }
  if (words) await inTurns(notes, take, isWanted)
  if (isWanted()) onFound(best.map(({ path, name }) => ({ path, name })))
}
