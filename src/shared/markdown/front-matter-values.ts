export type FrontMatterScalar = string | number | boolean
/** Lists are read as texts, so that an item such as 1.10 stays as it is. */
export type FrontMatterValue = FrontMatterScalar | readonly FrontMatterScalar[]

const QUOTED = /^(?:"(?:\\.|[^"\\])*"|'(?:[^']|'')*')$/
/** An apostrophe within a word is no quote. */
const COVERED =
  /(?=["'])(?<=(?:^|[[{,])\s*)(?:"(?:\\.|[^"\\])*"|'(?:[^']|'')*')(?=\s*(?:$|[\]},]|\s#))|\[\[[^[\]]*\]\]/g
const COMMENT = /(?<!\S)#(?:\s|$)/
const LIST = /^\[(?:[^[\]]|\[[^[\]]*\])*\]$/
const NUMBER = /^-?(?:0|[1-9]\d{0,14})(?:\.\d+)?$/

/** The same length, but without the signs in quotes and links, which separate nothing. */
export const coverQuoted = (written: string): string => written.replace(COVERED, (found) => '_'.repeat(found.length))

/** "#tag" is no comment. */
export function withoutComment(written: string): string {
  if (!written.includes('#')) return written
  const at = coverQuoted(written).search(COMMENT)
  return at < 0 ? written : written.slice(0, at).trimEnd()
}

/** A text as it was before it was put in quotes. */
export function readQuoted(written: string): string {
  if (!QUOTED.test(written)) return /^"[^"]*"$/.test(written) ? written.slice(1, -1) : written
  if (written.startsWith("'")) return written.slice(1, -1).replaceAll("''", "'")
  try {
    return JSON.parse(written)
  } catch {
    // Written by hand, such as the path of a folder.
    return written.slice(1, -1).replaceAll('\\"', '"')
  }
}

/** The items of a list in brackets; null for any other value. */
export function readInlineList(written: string): string[] | null {
  if (!written.startsWith('[')) return null
  const covered = coverQuoted(written)
  if (!LIST.test(covered)) return null
  const items = covered.slice(1, -1).matchAll(/[^,]+/g)
  return Array.from(items, ({ 0: { length }, index }) =>
    readQuoted(written.slice(index + 1, index + 1 + length).trim()),
  ).filter(Boolean)
}

export const isNothing = (written: string): boolean => /^(?:null|~|)$/i.test(written)

/** Reads a number only if it would be written in the same way, so that "007" stays a text. */
export function readScalar(written: string): FrontMatterScalar {
  if (/^(?:true|false)$/i.test(written)) return written.toLowerCase() === 'true'
  return NUMBER.test(written) ? Number(written) : readQuoted(written)
}

/** Without quotes, these would read back as something else than this text: here or in another program. */
const NEEDS_QUOTES =
  /[:#\p{Cc}]|^$|^\s|\s$|^[-?,[\]{}&*!|>'"%@`]|^[+.]?\d[\d_.]*(?:e[-+]?\d+)?$|^(?:true|false|null|yes|no|on|off|~)$/iu
/** Nor may these stand in a list without quotes. */
const NEEDS_QUOTES_IN_LIST = /^[^a-z0-9\u00C0-\u{10FFFF}]|[[\]{},&*!|>%`"'@]/iu

/** A text as a value that may also stand in a list. */
export const yamlScalar = (text: string): string =>
  NEEDS_QUOTES.test(text) || NEEDS_QUOTES_IN_LIST.test(text) ? JSON.stringify(text) : text

export function writeFrontMatterValue(value: FrontMatterValue): string {
  if (typeof value === 'string') return NEEDS_QUOTES.test(value) ? JSON.stringify(value) : value
  return Array.isArray(value) ? `[${value.map((item) => JSON.stringify(item)).join(', ')}]` : String(value)
}
