import type { NoteRecord } from '#core/services/index.ts'
import { appStore, vaultTree } from '#core/stores/index.ts'
import { bestOf } from './best-of.ts'

interface NoteName {
  name: string
  lower: string
  /** Nothing in it that a language sorts otherwise than its character codes say. */
  isPlain: boolean
}

const collator = new Intl.Collator()

function compareNames(one: NoteName, other: NoteName): number {
  // A hundred times quicker, and right for most names.
  if (one.isPlain && other.isPlain && one.lower !== other.lower) return one.lower < other.lower ? -1 : 1
  return collator.compare(one.name, other.name)
}

const lists = new WeakMap<readonly NoteRecord[], NoteName[]>()

function namesOf(notes: readonly NoteRecord[]): NoteName[] {
  let names = lists.get(notes)
  if (!names) {
    const unique = new Set<string>()
    for (const { path, isDirectory } of notes) {
      if (!isDirectory) unique.add(path.slice(path.lastIndexOf('/') + 1).replace(/\.(?:md|markdown)$/i, ''))
    }
    names = Array.from(unique, (name) => {
      const lower = name.toLowerCase()
      return { name, lower, isPlain: /^[a-z0-9 .-]*$/.test(lower) }
    })
    lists.set(notes, names)
  }
  return names
}

/** The names that hold the text: the one that is equal, those that begin with it, then the others. */
export function findNoteNames(notes: readonly NoteRecord[], text: string, limit: number): { names: string[]; isKnown: boolean } {
  const query = text.toLowerCase()
  const rank = ({ lower }: NoteName) => (lower === query ? 0 : lower.startsWith(query) ? 1 : 2)
  const names = namesOf(notes)
  const matching = query ? names.filter(({ lower }) => lower.includes(query)) : names
  const best = bestOf(matching, limit, query ? (one, other) => rank(one) - rank(other) || compareNames(one, other) : compareNames)
  return { names: best.map(({ name }) => name), isKnown: best[0]?.lower === query }
}

let shown: readonly NoteRecord[] = []
let version = -1

/** The vault's notes. The same list until one comes, goes or is renamed, so that its names are read only then. */
export function notesByTree(): readonly NoteRecord[] {
  const current = vaultTree.getState().version
  if (current !== version) {
    version = current
    shown = appStore.getState().notes
  }
  return shown
}
