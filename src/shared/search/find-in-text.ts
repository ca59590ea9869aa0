import type { FindInFilesRequest, FindMatch } from '../channels/search.ts'

const SPECIAL = /[.*+?^${}()|[\]\\]/

/** Limits how much a whole search may return. */
export interface FindRoom {
  matches: number
  /** In total. Each match contains its line, and in a drawing with one long line, 500 matches would fill the memory. */
  characters: number
}

export const createFindRoom = (): FindRoom => ({ matches: 500, characters: 32_000_000 })

export const hasRoom = (room: FindRoom) => room.matches > 0 && room.characters > 0

/** Counts a match, and returns false if the limits leave no room for it. */
export function takeRoom(room: FindRoom, { contextBefore, lineContent, contextAfter }: FindMatch): boolean {
  if (!hasRoom(room)) return false
  room.matches -= 1
  room.characters -= contextBefore.length + lineContent.length + contextAfter.length
  return true
}

/** A letter such as "ü" can be written as one character or as two. This matches both. */
const bothSpellings = (letter: string) => {
  const signs = letter.normalize('NFD')
  return signs === letter ? letter : `(?:${letter}|${signs})`
}
const BOTH_SPELLINGS = /\(\?:\p{L}\|[\p{L}\p{M}]+\)/gu

const literal = (text: string) =>
  text
    .normalize('NFC')
    .replace(new RegExp(SPECIAL, 'g'), '\\$&')
    .replace(/(?![\0-\x7F])\p{L}/gu, bothSpellings)

/** Throws a SyntaxError if the query is no valid pattern. */
export function buildFindPattern({ query, useRegex, caseSensitive }: Omit<FindInFilesRequest, 'filePaths'>): RegExp {
  const source = useRegex ? query : caseSensitive ? literal(query) : literal(query).replace(/ß|ss/gi, '(?:ß|ss)')
  return new RegExp(source, caseSensitive ? 'g' : 'gi')
}

/**
 * Returns plain letters that every matching text contains (in any case, unless the query is case-sensitive), or null.
 * Searching for them in the bytes of a file is faster than decoding it.
 */
export function buildByteFilter({
  query,
  useRegex,
  caseSensitive,
}: Omit<FindInFilesRequest, 'filePaths'>): RegExp | null {
  if (useRegex) return null
  const runs = query.normalize('NFC').split(caseSensitive ? /[^\0-\x7F]+/ : /[^\0-\x7F]+|ss/i)
  const longest = runs.reduce((one, other) => (other.length > one.length ? other : one))
  return longest ? new RegExp(literal(longest), caseSensitive ? 'g' : 'gi') : null
}

const ESCAPED = /\\[.*+?^${}()|[\]\\/]/g

/** A literal text that is not in the whole text is in no line either, which is faster to find out. */
function isRuledOut(text: string, pattern: RegExp): boolean {
  if (SPECIAL.test(pattern.source.replace(ESCAPED, '').replace(BOTH_SPELLINGS, ''))) return false
  pattern.lastIndex = 0
  return !pattern.test(text)
}

/** Returns all matches line by line, until the limits are reached. A carriage return stays at the end of its line. */
export function findInText(text: string, pattern: RegExp, room: FindRoom): FindMatch[] {
  const matches: FindMatch[] = []
  if (isRuledOut(text, pattern)) return matches
  let contextBefore = ''
  let start = 0
  for (let lineNumber = 1; start <= text.length && hasRoom(room); lineNumber += 1) {
    const feed = text.indexOf('\n', start)
    const end = feed === -1 ? text.length : feed
    const lineContent = text.slice(start, end)
    pattern.lastIndex = 0
    for (let match = pattern.exec(lineContent); match && hasRoom(room); match = pattern.exec(lineContent)) {
      const next = text.indexOf('\n', end + 1)
      const contextAfter = feed === -1 ? '' : text.slice(end + 1, next === -1 ? text.length : next)
      const matchEnd = match.index + match[0].length
      matches.push({ lineNumber, lineContent, matchStart: match.index, matchEnd, contextBefore, contextAfter })
      takeRoom(room, matches.at(-1)!)
      // Without this, an empty match would be found again for ever.
      if (match[0] === '') pattern.lastIndex += 1
    }
    contextBefore = lineContent
    start = end + 1
  }
  return matches
}
