import { noteLifecycleBucket, type NoteRecord } from '#core/note-files/index.ts'
import type { ContentSearchHit, HybridSearchResult } from '#core/search/index.ts'

const MOST_CONTENT = 10
const MOST_SEMANTIC = 5

const isIdle = (note: NoteRecord): boolean => noteLifecycleBucket(note) === 'idle'

export interface FoundNotes {
  /** By name, the best first. */
  fuzzy: readonly NoteRecord[]
  content: readonly ContentSearchHit[]
  semantic: readonly HybridSearchResult[]
}

interface Lookup {
  find(path: string): NoteRecord | undefined
  passes(path: string): boolean
}

/** Each note once, where it says most: by its name, by its words, by its meaning. */
export function mergeResults({ fuzzy, content, semantic }: FoundNotes, { find, passes }: Lookup): FoundNotes {
  const known = new Set(fuzzy.map(({ path }) => path))
  const isNew = ({ path }: { path: string }) => !known.has(path) && passes(path)
  const rankOf = ({ path, rank }: ContentSearchHit) => {
    const note = find(path)
    // Ranks are negative: half of one comes later.
    return note && isIdle(note) ? rank / 2 : rank
  }
  const byWords = content
    .filter(isNew)
    .map((hit) => ({ ...hit, rank: rankOf(hit) }))
    .sort((one, other) => one.rank - other.rank)
    .slice(0, MOST_CONTENT)
  for (const { path } of byWords) known.add(path)
  const byMeaning = semantic.filter((hit) => hit.source !== 'fts' && isNew(hit)).slice(0, MOST_SEMANTIC)
  return { fuzzy, content: byWords, semantic: byMeaning }
}

/** Notes that were not touched for a while come last. */
export function idleLast(notes: readonly NoteRecord[]): NoteRecord[] {
  const [fresh, idle]: [NoteRecord[], NoteRecord[]] = [[], []]
  for (const note of notes) (isIdle(note) ? idle : fresh).push(note)
  return [...fresh, ...idle]
}
