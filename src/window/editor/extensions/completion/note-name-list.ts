import { linkName, type NoteNames } from '#core/note-files/note-names.ts'
import { foldSearchText } from '#shared/search/index.ts'
import { bestOf } from './best-of.ts'

// Several times quicker than a collator for plain letters.
const compareNames = (one: string, other: string) => one.localeCompare(other)

const ACCENTED = /[\u00c0-\u024f\u1e00-\u1eff]/

/**
 * Names without accents, by the list of all names, which stays the same until a name is added. Converting thousands of
 * names at each key would be noticeable.
 */
const plainNames = new WeakMap<readonly string[], readonly string[]>()

function plainNamesOf(names: readonly string[]): readonly string[] {
  let plain = plainNames.get(names)
  if (!plain) {
    plain = names.map(foldSearchText)
    plainNames.set(names, plain)
  }
  return plain
}

/** The names that hold the text: the one that is equal, those that begin with it, then the others. */
export function findNoteNames(known: NoteNames, text: string, limit: number): string[] {
  const query = text.toLowerCase()
  const beginning: string[] = []
  const holding: string[] = []
  const names = known.all()
  // If the user types an accent, only names with this accent match.
  const isAccented = ACCENTED.test(query)
  const [searched, wanted] = isAccented ? [names, query] : [plainNamesOf(names), foldSearchText(query)]
  for (let index = 0; index < names.length; index++) {
    const name = names[index]!
    const at = searched[index]!.indexOf(wanted)
    if (at === 0) beginning.push(name)
    else if (at > 0 && beginning.length < limit) holding.push(name)
  }
  const best = bestOf(beginning, limit, compareNames)
  if (best.length < limit) best.push(...bestOf(holding, limit - best.length, compareNames))
  const spellingsOf = (lower: string) =>
    [...new Set(known.filesNamed(lower).map(({ name }) => linkName(name)))].sort(compareNames)
  return best.flatMap(spellingsOf).slice(0, limit)
}
