import { noteBaseName } from '#shared/paths/index.ts'
import { foldSearchText } from '#shared/search/index.ts'
import { createBestFew } from '../lib/best-few.ts'
import { inTurns } from '../lib/in-turns.ts'
import type { NoteRecord } from '../note-files/note-records.ts'
import { changeBetween } from '../workspace/note-list.ts'

/** The share of the typed characters that may be wrong: one of five to nine. */
const MOST_WRONG = 0.2
/** Longer searches match nothing, since no path is long enough for them. */
const LONGEST_SEARCH = 1000
/** With other results, only this many names with a possible typing error are shown. */
const FEW_GUESSES = 3
/** Stands for an exact match. It isn't 0, so that the length of the name still counts. */
const EXACT = 0.001
/** Each character of a part needs one bit of a number. */
const LONGEST_PART = 32

/** Characters between the words of a path. They all count as the same one. */
const SEPARATORS = ' /-_.,()&+'

type Pattern = { signs: Int32Array; length: number }[]

/** Prepares the search text. For each character, the bits of a number say at which places it occurs. */
function compile(words: string): Pattern {
  // The typed text has to begin a word: "tablet" is no misspelt "novtable".
  const whole = ` ${words}`
  const parts: Pattern = []
  for (let start = 0; start < whole.length; start += LONGEST_PART) {
    const part = whole.slice(start, start + LONGEST_PART)
    const signs = new Int32Array(65_536)
    for (const [at, sign] of part.split('').entries())
      for (const same of SEPARATORS.includes(sign) ? SEPARATORS : sign) signs[same.charCodeAt(0)]! |= 1 << at
    parts.push({ signs, length: part.length })
  }
  return parts
}

/**
 * Returns the smallest number of characters that have to change until the text contains the part. This is Myers'
 * algorithm, which keeps a column of the distance table in the bits of two numbers. Two swapped characters count as one
 * change.
 */
function fewestChanges(text: string, start: number, end: number, { signs, length }: Pattern[number]): number {
  const last = 1 << (length - 1)
  let more = -1
  let fewer = 0
  let changes = length
  let fewest = length
  let before = 0
  let diagonal = -1
  for (let at = start; at < end && fewest; at++) {
    const same = signs[text.charCodeAt(at)]!
    const swapped = ((~diagonal & same) << 1) & before
    diagonal = (((same & more) + more) ^ more) | same | fewer | swapped
    before = same
    let rises = fewer | ~(diagonal | more)
    let falls = more & diagonal
    if (rises & last) changes++
    else if (falls & last && --changes < fewest) fewest = changes
    rises <<= 1
    falls <<= 1
    more = falls | ~(diagonal | rises)
    fewer = rises & diagonal
  }
  return fewest
}

/** Returns a number from 0 for the exact words to 1 for no similarity. */
function unlikeness(text: string, start: number, end: number, pattern: Pattern, length: number): number {
  let changes = 0
  for (const part of pattern) changes += fewestChanges(text, start, end, part)
  return changes / length
}

/** Returns a number below 0, the lower the better. The same match counts for more in a shorter name. */
const weigh = (unlike: number, length: number) => Math.log(Math.max(unlike, EXACT)) / Math.sqrt(Math.sqrt(length))

export interface NameSearch {
  notes: readonly NoteRecord[]
  /** The path of the vault, which is left out since all notes share it. */
  root: string
  words: string
  limit: number
  passes?: (note: NoteRecord) => boolean
  /** Returning false ends the search, because the user has typed something else. */
  isWanted?: () => boolean
}

export interface FoundNames {
  /** Notes whose name or path contains all words. */
  found: NoteRecord[]
  /** Notes whose name is only spelled similarly. */
  guesses: NoteRecord[]
}

/** The kinds of matches, the best first. A better kind always comes first, however similar the name is. */
const [THE_NAME, IN_NAME, IN_PATH, ALIKE] = [0, 100, 200, 300]

interface Ranked {
  note: NoteRecord
  kind: number
  /** The lower, the better. */
  rank: number
}

const compare = (one: Ranked, other: Ranked) => one.rank - other.rank || +other.note.modified - +one.note.modified

const hasAll = (text: string, words: readonly string[]) => words.every((word) => text.includes(word))

/** Whether a name contains all words, in any order. */
export const isNamedSo = (name: string, words: string): boolean =>
  hasAll(foldSearchText(name), foldSearchText(words.trim()).split(/\s+/))

function kindOf(path: string, name: string, wanted: string, words: readonly string[]): number {
  if (name.startsWith(wanted) && (name === wanted || noteBaseName(name) === wanted)) return THE_NAME
  if (hasAll(name, words)) return IN_NAME
  return hasAll(path, words) ? IN_PATH : ALIKE
}

/** Finds notes by name or path, even misspelt, the best first. Searches a large vault in short turns. */
export function createNameMatcher() {
  let known: readonly NoteRecord[] = []
  let paths: string[] = []

  return async function findNames({ notes, root, words, limit, passes, isWanted }: NameSearch): Promise<FoundNames> {
    // A save creates a new list, but changes no path in it.
    if (known !== notes && changeBetween(known, notes) !== null) paths = []
    known = notes
    const own = paths
    const wanted = foldSearchText(words.trim())
    if (!wanted || wanted.length > LONGEST_SEARCH) return { found: [], guesses: [] }
    const typed = wanted.split(/\s+/)
    const pattern = compile(wanted)
    const best = createBestFew<Ranked>(limit, compare)
    const take = (note: NoteRecord, at: number) => {
      if (note.isDirectory) return
      const path = (own[at] ??= foldSearchText(note.path.slice(root.length)))
      const start = path.lastIndexOf('/') + 1
      const kind = kindOf(path, path.slice(start), wanted, typed)
      // The path contains the name, so what is missing in the path is missing in the name, too.
      const inPath = unlikeness(path, 0, path.length, pattern, wanted.length)
      if (kind === ALIKE && inPath > MOST_WRONG) return
      const inName = unlikeness(path, start - 1, path.length, pattern, wanted.length)
      const rank = kind + weigh(inPath, path.length) + (inName > MOST_WRONG ? 0 : weigh(inName, path.length - start))
      // Two letters occur in half of the names. A note that is worse than all found ones needs no entry.
      const last = best.entries[limit - 1]
      if (last && (rank > last.rank || (rank === last.rank && note.modified <= last.note.modified))) return
      if (!passes || passes(note)) best.take({ note, kind, rank })
    }
    await inTurns(notes, take, isWanted)
    const ofKind = (isGuess: boolean) =>
      best.entries.filter(({ kind }) => (kind === ALIKE) === isGuess).map(({ note }) => note)
    const found = ofKind(false)
    return { found, guesses: ofKind(true).slice(0, found.length ? FEW_GUESSES : limit) }
  }
}
