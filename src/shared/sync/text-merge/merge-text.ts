import { createTokenTable, type TokenChange, tokenChanges } from './token-changes.ts'

/** How much is compared word by word: more would hold up the window. */
const MAX_LENGTH = 256 * 1024
const MAX_TOKENS = 24_000
const MAX_CHANGES = 256
const DIFF_SECONDS = 0.05

const BINARY = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/
const WORD = /^[\p{L}\p{N}\p{M}_]+$/u

/** Names of months in the languages of western Europe. */
const MONTH =
  /(?:j(?:an|u[iln])|ene|g(?:en|iu)|f[eé][bv]|m[aäe][agijry]|a(?:[bpv]r|ug|go|o[uû])|lug|se[pt]|o[cktu]t|nov|d[eéi][csz])\p{L}*/u
const NUMBER =
  /\p{Nd}+(?:(?: ?[^\p{L}\p{M}\p{N}\p{Extended_Pictographic}\s|] ?| |\.? \p{L}{3,12}\.? (?=\p{Nd}{4}))\p{Nd}+)*/u
/** A word with what is joined to it, as in an address. */
const CHAIN = /[\p{L}\p{N}_][\p{L}\p{N}\p{M}_]*(?:[.:/@~#?&=%+'’-]{1,3}[\p{L}\p{N}_][\p{L}\p{N}\p{M}_]*)*/u
const BEFORE_NUMBER = String.raw`(?:${MONTH.source}\.? |\p{Sc} ?|[-−])?`
const AFTER_NUMBER = String.raw`(?: ?\p{Sc}| \p{L}{1,3}(?![\p{L}\p{M}\p{N}])|\.? ${MONTH.source})?`
/**
 * What counts as one word: addresses, and numbers with all that makes them a date, time or price, such as "$1 200.50",
 * "5 pm", "May 5" or "5. 12. 2026". Cells of a table stay apart, and so do the dates of a task.
 */
const JOINED = new RegExp(`(${BEFORE_NUMBER}${NUMBER.source}${AFTER_NUMBER}|${CHAIN.source})`, 'iu')

/** The text with the changes of both sides, or null if they touch the same place or are too large. */
export function mergeText(base: string, local: string, remote: string, diffSeconds = DIFF_SECONDS): string | null {
  const texts = [base, local, remote]
  if (texts.some((text) => BINARY.test(text))) return null
  if (local === remote || remote === base) return local
  if (local === base) return remote

  const lines = texts.map((text) => text.split(/(?<=\n)/))
  const tokens = tokenizeAll(lines, new Set()) ?? tokenizeAll(lines, commonLines(lines))
  if (!tokens) return null
  const table = createTokenTable()
  const [baseCodes, localCodes, remoteCodes] = tokens.map(table.encode)
  if (baseCodes == null || localCodes == null || remoteCodes == null) return null
  const localChanges = tokenChanges(baseCodes, localCodes, diffSeconds)
  const remoteChanges = tokenChanges(baseCodes, remoteCodes, diffSeconds)
  if (localChanges.length > MAX_CHANGES || remoteChanges.length > MAX_CHANGES) return null
  const changes = combine(localChanges, remoteChanges)
  return changes && table.decode(apply(baseCodes, changes))
}

/** The same for files; null also if one of them is not UTF-8. */
export function mergeTextBytes(base: Uint8Array, local: Uint8Array, remote: Uint8Array): Uint8Array | null {
  const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })
  let merged: string | null
  try {
    merged = mergeText(decoder.decode(base), decoder.decode(local), decoder.decode(remote))
  } catch (error) {
    if (error instanceof TypeError) return null
    throw error
  }
  return merged === null ? null : new TextEncoder().encode(merged)
}

function commonLines([first = [], ...others]: readonly string[][]): Set<string> {
  const known = others.map((lines) => new Set(lines))
  return new Set(first.filter((line) => known.every((lines) => lines.has(line))))
}

/** In long texts, the lines that all of them have stay `whole`, so that only the others are compared by words. */
function tokenizeAll(texts: readonly string[][], whole: ReadonlySet<string>): string[][] | null {
  const all: string[][] = []
  for (const lines of texts) {
    const tokens = tokenize(lines, whole)
    if (!tokens) return null
    all.push(tokens)
  }
  return all
}

/**
 * Words, and every other character as readers see it, by itself. Null if there are too many. Dates and addresses count as
 * one word: the month of one side with the day of the other would be a date that nobody wrote.
 */
function tokenize(lines: readonly string[], whole: ReadonlySet<string>): string[] | null {
  const segmenter = new Intl.Segmenter('und', { granularity: 'grapheme' })
  const tokens: string[] = []
  let [length, wholeCount] = [0, 0]
  // Line by line, since segmenting a long text at once takes quadratic time in some versions.
  for (const line of lines) {
    if (whole.has(line)) {
      tokens.push(line)
      wholeCount += 1
      continue
    }
    length += line.length
    if (length > MAX_LENGTH) return null
    let word = ''
    for (const [index, part] of line.split(JOINED).entries()) {
      const isJoined = index % 2 === 1
      for (const { segment } of isJoined ? [{ segment: part }] : segmenter.segment(part)) {
        if (isJoined || WORD.test(segment)) {
          word += segment
          continue
        }
        if (word) tokens.push(word)
        word = ''
        tokens.push(segment)
      }
    }
    if (word) tokens.push(word)
    if (tokens.length - wholeCount > MAX_TOKENS) return null
  }
  return tokens
}

function combine(local: TokenChange[], remote: TokenChange[]): TokenChange[] | null {
  const added: TokenChange[] = []
  for (const change of remote) {
    if (local.some((other) => isSame(other, change))) continue
    if (local.some((other) => isConflict(other, change))) return null
    added.push(change)
  }
  return [...local, ...added].sort((a, b) => a.start - b.start || a.end - b.end)
}

function isSame(a: TokenChange, b: TokenChange): boolean {
  return a.start === b.start && a.end === b.end && a.insert === b.insert
}

/** Ranges may touch, but which of two texts comes first at an edge, nobody knows. */
function isConflict(a: TokenChange, b: TokenChange): boolean {
  const isInsertion = a.start === a.end || b.start === b.end
  return isInsertion ? a.start <= b.end && b.start <= a.end : a.start < b.end && b.start < a.end
}

function apply(base: string, changes: TokenChange[]): string {
  let merged = ''
  let position = 0
  for (const { start, end, insert } of changes) {
    merged += base.slice(position, start) + insert
    position = end
  }
  return merged + base.slice(position)
}
