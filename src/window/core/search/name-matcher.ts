import { noteBaseName } from '#shared/paths/index.ts'
import { foldSearchText } from '#shared/search/index.ts'
import { createBestFew } from '../lib/best-few.ts'
import { inTurns } from '../lib/in-turns.ts'
import type { NoteRecord } from '../note-files/note-records.ts'
import { changeBetween } from '../workspace/note-list.ts'

/** The share of the typed signs that may differ: one in five to nine. */
const MOST_WRONG = 0.2
/** No path is longer than what this leaves of it. */
const LONGEST_SEARCH = 1000
/** Guesses at a typing error that are worth showing beside what was really found. */
export const FEW_GUESSES = 3
/** An exact match; not 0, so that the length of its field still counts. */
const EXACT = 0.001
/** One bit for each sign. */
const LONGEST_PART = 32

/** Without accents, as the index has its words, too: "Muller" finds "Müller". */
const fold = (text: string) =>
  foldSearchText(text)
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')

/** They stand between the words of a path, one as good as the other. */
const SEPARATORS = ' /-_.,()&+'

type Pattern = { signs: Int32Array; length: number }[]

/** The bits of a sign say where it stands in the part. */
function compile(words: string): Pattern {
  // What is typed begins a word: "tablet" is no error for "novtable".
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
 * The fewest signs that have to change before the part stands somewhere in the text: Myers' algorithm, which keeps a
 * whole column of the distance table in the bits of two numbers. Two signs in the wrong order are one change.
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

/** From 0 for the words themselves to 1 for nothing alike. */
function unlikeness(text: string, start: number, end: number, pattern: Pattern, length: number): number {
  let changes = 0
  for (const part of pattern) changes += fewestChanges(text, start, end, part)
  return changes / length
}

/** Below 0, and lower is better: the same match means more in a shorter field. */
const weigh = (unlike: number, length: number) => Math.log(Math.max(unlike, EXACT)) / Math.sqrt(Math.sqrt(length))

export interface NameSearch {
  notes: readonly NoteRecord[]
  /** The vault's own path, which says nothing about a note. */
  root: string
  words: string
  limit: number
  passes?: (note: NoteRecord) => boolean
  /** False ends a search that was typed over. */
  isWanted?: () => boolean
}

export interface FoundNames {
  /** They hold all words, in their name or at least in their path. */
  found: NoteRecord[]
  /** Only spelled alike. */
  guesses: NoteRecord[]
}

/** What a name holds, the best first. Each is worth more than any likeness. */
const [THE_NAME, IN_NAME, IN_PATH, ALIKE] = [0, 100, 200, 300]

interface Ranked {
  note: NoteRecord
  kind: number
  /** Lower is better. */
  rank: number
}

const compare = (one: Ranked, other: Ranked) => one.rank - other.rank || +other.note.modified - +one.note.modified

function kindOf(path: string, name: string, wanted: string, words: readonly string[]): number {
  if (name.startsWith(wanted) && (name === wanted || noteBaseName(name) === wanted)) return THE_NAME
  if (words.every((word) => name.includes(word))) return IN_NAME
  return words.every((word) => path.includes(word)) ? IN_PATH : ALIKE
}

/** Finds notes by their name or path, also misspelled, the best first. Reads a large vault in turns. */
export function createNameMatcher() {
  let known: readonly NoteRecord[] = []
  let paths: string[] = []

  return async function findNames({ notes, root, words, limit, passes, isWanted }: NameSearch): Promise<FoundNames> {
    // A save changes the list, but no path in it.
    if (known !== notes && changeBetween(known, notes) !== null) paths = []
    known = notes
    const own = paths
    const wanted = fold(words.trim())
    if (!wanted || wanted.length > LONGEST_SEARCH) return { found: [], guesses: [] }
    const typed = wanted.split(/\s+/)
    const pattern = compile(wanted)
    const best = createBestFew<Ranked>(limit, compare)
    const take = (note: NoteRecord, at: number) => {
      if (note.isDirectory) return
      const path = (own[at] ??= fold(note.path.slice(root.length)))
      const start = path.lastIndexOf('/') + 1
      const kind = kindOf(path, path.slice(start), wanted, typed)
      // The path ends in the name: what it lacks, the name lacks too.
      const inPath = unlikeness(path, 0, path.length, pattern, wanted.length)
      if (kind === ALIKE && inPath > MOST_WRONG) return
      const inName = unlikeness(path, start - 1, path.length, pattern, wanted.length)
      const rank = kind + weigh(inPath, path.length) + (inName > MOST_WRONG ? 0 : weigh(inName, path.length - start))
      // Two letters stand in half of the names: nothing is made for those that come too late.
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
