import { linkName, type NoteNames } from '#core/note-files/note-names.ts'
import { bestOf } from './best-of.ts'

// Several times quicker than a collator for plain letters.
const compareNames = (one: string, other: string) => one.localeCompare(other)

/** The names that hold the text: the one that is equal, those that begin with it, then the others. */
export function findNoteNames(known: NoteNames, text: string, limit: number): { names: string[]; isKnown: boolean } {
  const query = text.toLowerCase()
  const beginning: string[] = []
  const holding: string[] = []
  for (const name of known.all()) {
    const at = name.indexOf(query)
    if (at === 0) beginning.push(name)
    else if (at > 0 && beginning.length < limit) holding.push(name)
  }
  const best = bestOf(beginning, limit, compareNames)
  if (best.length < limit) best.push(...bestOf(holding, limit - best.length, compareNames))
  const spellingsOf = (lower: string) =>
    [...new Set(known.filesNamed(lower).map(({ name }) => linkName(name)))].sort(compareNames)
  return { names: best.flatMap(spellingsOf).slice(0, limit), isKnown: known.has(query) }
}
