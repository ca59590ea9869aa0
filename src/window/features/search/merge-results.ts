import { noteLifecycleBucket, type NoteRecord } from '#core/note-files/index.ts'
import type { ContentSearchHit, HybridSearchResult } from '#core/search/index.ts'

export const MOST_CONTENT = 10
/** Fewer, so that what is found by meaning stands in sight. */
export const MOST_RANKED = 8

const isIdle = (note: NoteRecord): boolean => noteLifecycleBucket(note) === 'idle'

interface Found {
  /** By name, the best first. */
  fuzzy: readonly NoteRecord[]
  content: readonly ContentSearchHit[]
  /** By words and by meaning, the best first; without a score, or none, until the model has answered. */
  ranked: readonly HybridSearchResult[]
}

export interface Lookup {
  find(path: string): NoteRecord | undefined
  passes(path: string): boolean
}

type Merged = Record<'byWords' | 'byMeaning', readonly Pick<ContentSearchHit, 'path' | 'title' | 'snippet'>[]>

/** What stands below the notes found by name: each note once, with a typed word or only near in meaning. */
export function mergeResults({ fuzzy, content, ranked }: Found, { find, passes }: Lookup): Merged {
  const named = new Set(fuzzy.map(({ path }) => path))
  const isNew = ({ path }: { path: string }) => !named.has(path) && passes(path)
  if (ranked.some(({ score }) => score > 0)) {
    const [byWords, byMeaning]: [HybridSearchResult[], HybridSearchResult[]] = [[], []]
    for (const hit of ranked.filter(isNew).slice(0, MOST_RANKED))
      (hit.source === 'semantic' ? byMeaning : byWords).push(hit)
    return { byWords, byMeaning }
  }
  const rankOf = ({ path, rank, isTogether }: ContentSearchHit) => {
    if (isTogether) return -Infinity
    const note = find(path)
    // Ranks are negative: half of one comes later.
    return note && isIdle(note) ? rank / 2 : rank
  }
  const hits = content.filter(isNew).map((hit) => ({ hit, rank: rankOf(hit) }))
  // The difference of two infinite ranks is no number: these keep their order.
  hits.sort((one, other) => one.rank - other.rank || 0)
  return { byWords: hits.slice(0, MOST_CONTENT).map(({ hit }) => hit), byMeaning: [] }
}

/** Notes that were not touched for a while come last. */
export function idleLast(notes: readonly NoteRecord[]): NoteRecord[] {
  const [fresh, idle]: [NoteRecord[], NoteRecord[]] = [[], []]
  for (const note of notes) (isIdle(note) ? idle : fresh).push(note)
  return [...fresh, ...idle]
}
