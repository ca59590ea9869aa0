import { coverQuoted, readQuoted, withoutComment } from './front-matter-values.ts'

/** A key of front matter with the lines that belong to it. */
export interface FrontMatterEntry {
  key: string
  /** The key as it is written, with its colon and what separates it from the value. */
  head: string
  /** The value that begins in the key's line, without comments; a longer one in a single line. */
  value: string
  /** Behind the value in the key's line. */
  comment: string
  /** The lines below, if the value is written there. */
  below: readonly string[]
  /** No line of it is a comment. */
  isText: boolean
  /** The range of the entry's lines. */
  from: number
  to: number
}

const WORD_KEY = /^[\p{L}\p{M}\p{N}_-]*[\p{L}\p{M}\p{N}_](?=:(?!\/\/))/u
const ANY_KEY = /^(?:"(?:\\.|[^"\\])+"\s*|'(?:[^']|'')+'\s*|(?![\s#"'[\]{},]|-\s)(?:[^:]|:(?=\S))+)(?=:(?:\s|$))/
export const BLOCK_TEXT = /^[|>][-+\d]*$/
/** Belongs to a key without a value: an item of a list, or whatever else is written below it. */
export const CONTINUED = /^(?:\s+\S|-(?:\s|$))/
/** Goes on with the text above. An item or a key would be out of place there, and stays where it is. */
export const FOLDED = /^\s+(?!-\s|#\s)\S(?!.*:(?:\s|$))/
const CLOSING_QUOTE = { '"': /^(?:\\.|[^"\\])*"/, "'": /^(?:[^']|'')*'(?!')/ }

const writtenKeyOf = (line: string): string | undefined => (WORD_KEY.exec(line) ?? ANY_KEY.exec(line))?.[0]

/** Whether a key can be written and read back as it is. */
export const isFrontMatterKey = (key: string): boolean =>
  !/^["']|[\r\n]|\s$/.test(key) && writtenKeyOf(`${key}: `) === key

export const isCommentLine = (line: string): boolean => /^\s*#(?:\s|$)/.test(line)

const countOf = (text: string, signs: RegExp) => text.match(signs)?.length ?? 0

/** How many brackets the line leaves open. */
function openedBy(line: string): number {
  const covered = coverQuoted(withoutComment(line))
  return countOf(covered, /[[{]/g) - countOf(covered, /[\]}]/g)
}

/**
 * Returns where a value ends that begins with a quotation mark or bracket, or 0 if it isn't closed before the next key.
 */
function findClosing(lines: readonly string[], at: number, value: string): number {
  const quote = CLOSING_QUOTE[value[0] as '"' | "'"]
  if (quote?.test(value.slice(1))) return at + 1
  let open = openedBy(value)
  if (!quote && open <= 0) return at + 1
  for (let next = at + 1; next < lines.length; next++) {
    const line = lines[next]!
    if (writtenKeyOf(line) || (quote && /^\S/.test(line))) return 0
    if (quote ? quote.test(line) : (open += openedBy(line)) <= 0) return next + 1
  }
  return 0
}

function findEnd(lines: readonly string[], at: number, value: string): number {
  const isBelow = !value || BLOCK_TEXT.test(value)
  let end = at + 1
  for (let next = end; next < lines.length; next++) {
    const line = lines[next]!
    if ((isBelow ? CONTINUED : FOLDED).test(line)) end = next + 1
    else if (!isBelow || (line.trim() && !isCommentLine(line))) break
  }
  return end
}

function readEntry(lines: readonly string[], from: number): FrontMatterEntry | null {
  const line = lines[from]!
  const written = writtenKeyOf(line)
  if (!written) return null
  const rest = line.slice(written.length + 1)
  const inline = rest.trim()
  const key = readQuoted(written.trim())
  const head = `${written}:${(inline && rest.slice(0, rest.indexOf(inline))) || ' '}`
  const closing = /^(?:["'{]|\[(?!\[[^[\]]*\]\]))/.test(inline) ? findClosing(lines, from, inline) : 0
  const isQuoted = closing > from + 1 && /^["']/.test(inline)
  const first = isQuoted ? inline : withoutComment(inline)
  const isBlock = BLOCK_TEXT.test(first)
  const to = closing || findEnd(lines, from, first)
  const below = to > from + 1 ? lines.slice(from + 1, to) : []
  const comment = first ? inline.slice(first.length) : inline && ` ${inline}`
  const entry = { key, head, value: first, comment, below, isText: isBlock || isQuoted, from, to }
  if (!first || isBlock || !below.length) return entry
  const others = below.map((other) => (isQuoted ? other : withoutComment(other)).trim())
  const value = [first, ...others].filter(Boolean).join(' ')
  return { ...entry, value: isQuoted ? withoutComment(value) : value, below: [] }
}

/** The entries in the lines between the first and the last one of a note's front matter. */
export function findFrontMatterEntries(lines: readonly string[]): FrontMatterEntry[] {
  const entries: FrontMatterEntry[] = []
  for (let at = 0; at < lines.length;) {
    const entry = readEntry(lines, at)
    if (entry) entries.push(entry)
    at = entry?.to ?? at + 1
  }
  return entries
}
