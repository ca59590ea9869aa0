import type { FileMatches } from '#shared/channels/search.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { foldSearchText } from '#shared/search/index.ts'
import { once } from '../lib/once.ts'
import type { NoteRecord } from '../note-files/note-records.ts'

export type SearchSort = 'recent' | 'oldest' | 'relevance'

export const SEARCH_SORT_OPTIONS: readonly { value: SearchSort; label: string }[] = [
  { value: 'recent', label: 'Most recent' },
  { value: 'oldest', label: 'Oldest' },
  { value: 'relevance', label: 'Relevant' },
]

/** A note with the names of the tags through which it was found. */
export interface TagNote {
  path: string
  name: string
  manualTags: string[]
  autoTags: string[]
}

type ModifiedOf = (path: string) => number

const collator = once(() => new Intl.Collator())
const plainName = (name: string) => foldSearchText(withoutNoteSuffix(name))
const compareNames = (one: string, other: string) => collator().compare(plainName(one), plainName(other))

/** Smaller is better: the name itself, its start, within it, within the path; 4 for a note that has it nowhere. */
export function fileSearchRank(name: string, path: string, query: string): number {
  const wanted = foldSearchText(query.trim())
  if (!wanted) return 0
  const at = plainName(name).indexOf(wanted)
  if (at === 0) return plainName(name).length === wanted.length ? 0 : 1
  if (at > 0) return 2
  return foldSearchText(path).includes(wanted) ? 3 : 4
}

/** Compares by relevance or by time first. If both are equal, the names decide. */
function compareBy(sort: SearchSort, relevance: () => number, newerFirst: () => number): number {
  if (sort === 'relevance') return relevance() || newerFirst()
  return (sort === 'recent' ? newerFirst() : -newerFirst()) || relevance()
}

const timeOf = ({ modified }: Pick<NoteRecord, 'modified'>) => +modified || 0

export function compareFileResults(
  one: Pick<NoteRecord, 'name' | 'path' | 'modified'>,
  other: Pick<NoteRecord, 'name' | 'path' | 'modified'>,
  sort: SearchSort,
  query: string,
): number {
  const rank = ({ name, path }: typeof one) => fileSearchRank(name, path, query)
  const byRank = () => (sort === 'relevance' ? rank(one) - rank(other) : 0)
  return compareBy(sort, byRank, () => timeOf(other) - timeOf(one)) || compareNames(one.name, other.name)
}

const firstLine = ({ matches }: FileMatches) => matches[0]?.lineNumber ?? Number.MAX_SAFE_INTEGER

export const compareContentResults = (
  one: FileMatches,
  other: FileMatches,
  sort: SearchSort,
  modifiedOf: ModifiedOf,
): number =>
  compareBy(
    sort,
    () =>
      other.matchCount - one.matchCount ||
      firstLine(one) - firstLine(other) ||
      compareNames(one.fileName, other.fileName),
    () => modifiedOf(other.filePath) - modifiedOf(one.filePath),
  )

const tagCount = ({ manualTags, autoTags }: TagNote) => manualTags.length + autoTags.length

export const compareTagResults = (one: TagNote, other: TagNote, sort: SearchSort, modifiedOf: ModifiedOf): number =>
  compareBy(
    sort,
    () =>
      Number(other.manualTags.length > 0) - Number(one.manualTags.length > 0) ||
      tagCount(other) - tagCount(one) ||
      compareNames(one.name, other.name),
    () => modifiedOf(other.path) - modifiedOf(one.path),
  )
