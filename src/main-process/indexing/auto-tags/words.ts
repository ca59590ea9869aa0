import { WordNumbers } from './word-numbers.ts'

/** English words that say nothing about a note, and the parts into which an apostrophe splits them. */
const STOP_WORDS = new Set(
  `a about above across after again against all almost along already also although always am among an and another any
  anyone anything are aren around as at away back be became because become been before behind being below between
  beyond both but by can cannot could couldn did didn do does doesn doing don done down during each either else enough
  etc even ever every everyone everything few first for from further get gets getting give given go goes going gone got
  had hadn has hasn have haven having he hence her here hers herself him himself his how however i if in indeed instead
  into is isn it its itself just last least less let like ll made make makes many may maybe me might mine more most
  much must my myself near need needs neither never next no nobody none nor not nothing now of off often on once one
  only onto or other others otherwise ought our ours ourselves out over own per perhaps please quite rather re really
  same see seem seems several shall she should shouldn since so some someone something sometimes still such take than
  that the their theirs them themselves then there therefore these they thing things this those though through thus to
  together too toward towards two under unless until untitled up upon us use used uses using ve very via want was wasn
  way we well were weren what whatever when where whether which while who whoever whole whom whose why will with
  within without won would wouldn yes yet you your yours yourself yourselves`.split(/\s+/),
)

/**
 * Whether a word says something about a note. A tag such as "#if", from a line of code, would otherwise match every
 * other note.
 */
export const isTelling = (word: string): boolean => word.length >= 2 && !STOP_WORDS.has(word.toLowerCase())

/** Words that may become tags. */
export const isTagWord = (word: string): boolean => word.length >= 3 && isTelling(word)

/** Dates don't count as words: every task and daily note has one, and they don't connect notes. */
const DATE = /^\d+(?:-+\d+)+$/
const NINE = 57
const HYPHEN = 45
export const UNDERSCORE = 95

const LETTER = 1
const OTHER = 2
/**
 * Whether each UTF-16 code is a letter, filled in as codes occur. Letters of every language count, or "Übung" would
 * suggest "bung".
 */
const kinds = new Uint8Array(0x10000)
/**
 * Letters that take two UTF-16 codes count, too: once `LONG_SIGNS` are removed, every remaining half belongs to a
 * letter.
 */
const IS_LETTER = /[\p{L}\p{M}\p{N}\p{Cs}]/u
/** Emojis and similar signs, which take two UTF-16 codes. */
const LONG_SIGNS = /[\u{10000}-\u{10ffff}](?<![\p{L}\p{M}\p{N}])/gu

const isLetter = (code: number): boolean =>
  (kinds[code] ||= IS_LETTER.test(String.fromCharCode(code)) ? LETTER : OTHER) === LETTER

type VisitWord = (firstHash: number, secondHash: number, start: number, end: number) => void

/**
 * Calls `visit` for each word of letters and digits, which may contain the `joint` sign. It passes hashes of the words,
 * since millions of strings would take too long.
 */
export function readWords(text: string, joint: number, visit: VisitWord): void {
  const plain = text.replace(LONG_SIGNS, '  ')
  for (let start = 0; start < plain.length; start++) {
    if (!isLetter(plain.charCodeAt(start))) continue
    let end = start
    let first = 0
    let second = 0
    for (let at = start; at < plain.length; at++) {
      const code = plain.charCodeAt(at)
      if (code === joint) continue
      if (!isLetter(code)) break
      const joints = at - end
      first = Math.imul(first ^ code ^ (joints << 16), 0x01000193)
      second = (Math.imul(second, 0x2c1b3c6d) + code + (joints << 16)) | 0
      end = at + 1
    }
    visit(first, second, start, end)
    start = end
  }
}

const stopWords = new WordNumbers()
readWords([...STOP_WORDS].join(' '), HYPHEN, (first, second) => stopWords.findOrAdd(first, second))

/** Calls `visit` for each word of a lower-case text that may say something about it. */
export function readTellingWords(lower: string, visit: VisitWord): void {
  readWords(lower, HYPHEN, (first, second, start, end) => {
    if (end - start < 3 || stopWords.find(first, second) !== undefined) return
    if (lower.charCodeAt(start) <= NINE && DATE.test(lower.slice(start, end))) return
    visit(first, second, start, end)
  })
}

export function tokenizeForTags(text: string): string[] {
  const lower = text.toLowerCase()
  const words: string[] = []
  readTellingWords(lower, (_first, _second, start, end) => words.push(lower.slice(start, end)))
  return words
}

/** Removes all other signs from a word, such as brackets and emphasis. */
export function bareWord(word: string): string {
  return word.replace(/[^\p{L}\p{M}\p{N}-]/gu, '')
}
