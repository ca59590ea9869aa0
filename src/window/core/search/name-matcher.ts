import { foldPathText } from '#shared/paths/index.ts'
import { createBestFew } from '../lib/best-few.ts'
import { inTurns } from '../lib/in-turns.ts'
import type { NoteRecord } from '../note-files/note-records.ts'
import { changeBetween } from '../workspace/note-list.ts'

/** The share of the typed signs that may differ. */
const MOST_WRONG = 0.4
/** An exact match; not 0, so that the length of its field still counts. */
const EXACT = 0.001
/** One bit for each sign. */
const LONGEST_PART = 32

type Pattern = { signs: Int32Array; length: number }[]

/** The bits of a sign say where it stands in the part. */
function compile(words: string): Pattern {
  const parts: Pattern = []
  for (let start = 0; start < words.length; start += LONGEST_PART) {
    const part = words.slice(start, start + LONGEST_PART)
    const signs = new Int32Array(65_536)
    for (let at = 0; at < part.length; at++) signs[part.charCodeAt(at)]! |= 1 << at
    parts.push({ signs, length: part.length })
  }
  return parts
}

/**
 * The fewest signs that have to change before the part stands somewhere in the text: Myers' algorithm, which keeps a
 * whole column of the distance table in the bits of two numbers.
 */
function fewestChanges(text: string, start: number, end: number, { signs, length }: Pattern[number]): number {
  const last = 1 << (length - 1)
  let more = -1
  let fewer = 0
  let changes = length
  let fewest = length
  for (let at = start; at < end && fewest; at++) {
    const same = signs[text.charCodeAt(at)]!
    const crossing = same | fewer
    const along = (((same & more) + more) ^ more) | same
    let rises = fewer | ~(along | more)
    let falls = more & along
    if (rises & last) changes++
    else if (falls & last && --changes < fewest) fewest = changes
    rises <<= 1
    falls <<= 1
    more = falls | ~(crossing | rises)
    fewer = rises & crossing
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

/** Finds notes whose name or path is spelled alike, the best first. Reads a large vault in turns. */
export function createNameMatcher() {
  let known: readonly NoteRecord[] = []
  let paths: string[] = []

  return async function findNames({ notes, root, words, limit, passes, isWanted }: NameSearch): Promise<NoteRecord[]> {
    // A save changes the list, but no path in it.
    if (known !== notes && changeBetween(known, notes) !== null) paths = []
    known = notes
    const own = paths
    const wanted = foldPathText(words)
    const pattern = compile(wanted)
    const best = createBestFew<{ note: NoteRecord; score: number }>(limit, (one, other) => one.score - other.score)
    const take = (note: NoteRecord, at: number) => {
      if (note.isDirectory) return
      const path = (own[at] ??= foldPathText(note.path.slice(root.length + 1)))
      // The path ends in the name: what it lacks, the name lacks too.
      const inPath = unlikeness(path, 0, path.length, pattern, wanted.length)
      if (inPath > MOST_WRONG) return
      const start = path.lastIndexOf('/') + 1
      const end = Math.min(path.length, start + note.name.length)
      const inName = unlikeness(path, start, end, pattern, wanted.length)
      const score = weigh(inPath, path.length) + (inName > MOST_WRONG ? 0 : weigh(inName, end - start))
      // Two letters stand in half of the names: nothing is made for those that come too late.
      const last = best.entries[limit - 1]
      if ((!last || score < last.score) && (!passes || passes(note))) best.take({ note, score })
    }
    await inTurns(notes, take, isWanted)
    return best.entries.map(({ note }) => note)
  }
}
