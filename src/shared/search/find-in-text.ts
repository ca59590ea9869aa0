import type { FindInFilesRequest, FindMatch } from '../channels/search.ts'

const SPECIAL = /[.*+?^${}()|[\]\\]/

/** What a whole search may still find. */
export interface FindRoom {
  matches: number
  /** Each match carries its line: in a drawing of one long line, 500 of them would fill the memory. */
  characters: number
}

export const createFindRoom = (): FindRoom => ({ matches: 500, characters: 32_000_000 })

export const hasRoom = (room: FindRoom) => room.matches > 0 && room.characters > 0

/** Counts a match against the room; false when none was left for it. */
export function takeRoom(room: FindRoom, { contextBefore, lineContent, contextAfter }: FindMatch): boolean {
  if (!hasRoom(room)) return false
  room.matches -= 1
  room.characters -= contextBefore.length + lineContent.length + contextAfter.length
  return true
}

/** A letter such as "ü" may stand in a note as one sign or as two. */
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

/** Throws a SyntaxError when the query is no valid pattern. */
export function buildFindPattern({ query, useRegex, caseSensitive }: Omit<FindInFilesRequest, 'filePaths'>): RegExp {
  const source = useRegex ? query : caseSensitive ? literal(query) : literal(query).replace(/ß|ss/gi, '(?:ß|ss)')
  return new RegExp(source, caseSensitive ? 'g' : 'gi')
}

/**
 * Plain letters that every text with a match must hold, in any case unless the query says otherwise; null if there are
 * none. Looking for them in the bytes of a file is quicker than decoding it.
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

/** A literal text that no line holds is not in the whole text either, which is quicker to find out. */
function isRuledOut(text: string, pattern: RegExp): boolean {
  if (SPECIAL.test(pattern.source.replace(ESCAPED, '').replace(BOTH_SPELLINGS, ''))) return false
  pattern.lastIndex = 0
  return !pattern.test(text)
}

/** All matches line by line, as long as there is room. A carriage return stays at the end of its line. */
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
      // An empty match would be found again for ever.
      if (match[0] === '') pattern.lastIndex += 1
    }
    contextBefore = lineContent
    start = end + 1
  }
  return matches
}
