import { BLOCK_TEXT, findFrontMatterEntries, isCommentLine, type FrontMatterEntry } from './front-matter-entries.ts'
import { isNothing, readInlineList, readQuoted, readScalar, withoutComment } from './front-matter-values.ts'
import { frontMatterOf } from './front-matter.ts'

/** Returns the list below a key, or null if the lines contain anything else. */
function readList(lines: readonly string[]): string[] | null {
  const items: string[] = []
  let indent = 0
  for (const line of lines) {
    const place = line.search(/\S/)
    if (/^\s*-(?:\s|$)/.test(line)) {
      indent = place
      items.push(withoutComment(line.slice(place + 1).trimStart()))
    } else if (items.length && place > indent) items.push(`${items.pop()} ${withoutComment(line.trim())}`)
    else return null
  }
  return items.map((item) => readQuoted(item.trim())).filter(Boolean)
}

/** Returns a text of several lines, without their common indentation. */
function readBlockText(style: string, lines: readonly string[]): string {
  const indent = lines.find((line) => line.trim())?.search(/\S/) ?? 0
  const text = lines.map((line) => line.slice(Math.min(indent, line.length - line.trimStart().length))).join('\n')
  return (style.startsWith('>') ? text.replace(/(?<!\n)\n(?!\n)/g, ' ').replaceAll('\n\n', '\n') : text).trim()
}

function readValue<T>({ value, below }: FrontMatterEntry, readPlain: (written: string) => T): T | string | string[] {
  if (BLOCK_TEXT.test(value)) return readBlockText(value, below)
  if (value) return isNothing(value) ? [] : (readInlineList(value) ?? readPlain(value))
  const lines = below.filter((line) => line.trim() && !isCommentLine(line))
  return readList(lines) ?? lines.map((line) => line.trim()).join('\n')
}

const linesOf = (text: string) => frontMatterOf(text).trimEnd().split(/\r?\n/).slice(1, -1)

function readEntries<T>(text: string, readPlain: (written: string) => T): Record<string, T | string | string[]> {
  const values = Object.create(null)
  for (const entry of findFrontMatterEntries(linesOf(text))) values[entry.key] = readValue(entry, readPlain)
  return values
}

/**
 * Returns the values of a note's front matter, with numbers and booleans as such. A key without a value has an empty
 * list.
 */
export const readFrontMatter = (text: string) => readEntries(text, readScalar)

type FrontMatterTexts = Partial<Record<string, string | string[]>>

let lastRead: { block: string; texts: FrontMatterTexts } | undefined

/**
 * Returns the values as texts, exactly as somebody wrote them, since "1.10" is another version than "1.1". The last
 * result is kept, because indexing asks for the same note several times in a row.
 */
export function readFrontMatterTexts(text: string): Readonly<FrontMatterTexts> {
  const block = frontMatterOf(text)
  if (block !== lastRead?.block) lastRead = { block, texts: readEntries(block, readQuoted) }
  return lastRead.texts
}

/** Returns the lines of each key and its value, as they are written. */
export function readFrontMatterLines(text: string): Map<string, string> {
  const lines = linesOf(text)
  return new Map(findFrontMatterEntries(lines).map(({ key, from, to }) => [key, lines.slice(from, to).join('\n')]))
}
