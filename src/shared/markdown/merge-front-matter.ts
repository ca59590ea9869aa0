import {
  CONTINUED,
  FOLDED,
  findFrontMatterEntries,
  isCommentLine,
  type FrontMatterEntry,
} from './front-matter-entries.ts'
import { withoutComment, writeFrontMatterValue, type FrontMatterValue } from './front-matter-values.ts'
import { frontMatterOf } from './front-matter.ts'

export type FrontMatterFields = Readonly<Record<string, FrontMatterValue | undefined>>

type FrontMatterLines = readonly (readonly [key: string, yaml: string | undefined])[]

const writeFields = (fields: FrontMatterFields): FrontMatterLines =>
  Object.entries(fields).map(([key, value]) => [key, value === undefined ? undefined : writeFrontMatterValue(value)])

const writeEntries = (entries: FrontMatterLines): string[] =>
  entries.flatMap(([key, yaml]) => (yaml === undefined ? [] : [`${key}: ${yaml}`]))

function writeBlock(entries: FrontMatterLines): string {
  const lines = writeEntries(entries)
  return lines.length ? ['---', ...lines, '---'].join('\n') : ''
}

/** From its first "---" to its last; nothing for no fields. */
export const serializeFrontMatter = (fields: FrontMatterFields): string => writeBlock(writeFields(fields))

/**
 * Writes values over those of a note's front matter; a key without a value goes. All other lines stay as the user
 * wrote them.
 */
export const mergeFrontMatter = (text: string, fields: FrontMatterFields): string =>
  writeFrontMatterKeys(text, writeFields(fields))

const lineEndOf = (line: string): string => /\r?\n$/.exec(line)?.[0] ?? ''

/** The comment behind an item of a list. */
function commentBehind(line: string): string {
  const item = line.replace(/^\s*-\s/, '').trim()
  const comment = item.slice(withoutComment(item).length).trim()
  return comment && ` ${comment}`
}

/** The lines of an entry with another value, and with the comments that stood among them. */
function replaceEntry(lines: readonly string[], entry: FrontMatterEntry, yaml: string | undefined): string[] {
  const below = lines.slice(entry.from + 1, entry.to)
  // Below a key that is gone, an indented comment would belong to the key above.
  if (yaml === undefined) return below.filter((line) => line.startsWith('#') && isCommentLine(line))
  const comments = entry.isText ? [] : below.filter(isCommentLine)
  const behind = entry.isText ? [] : below.filter((line) => !isCommentLine(line)).map(commentBehind)
  return [entry.head + yaml + entry.comment + behind.join('') + lineEndOf(lines[entry.from]!), ...comments]
}

/** The same for values that are YAML already. */
export function writeFrontMatterKeys(text: string, entries: FrontMatterLines): string {
  if (!entries.length) return text
  const block = frontMatterOf(text)
  if (!block) {
    const added = writeBlock(entries)
    return added ? `${added}\n`.replaceAll('\n', text.includes('\r\n') ? '\r\n' : '\n') + text : text
  }
  const [opening = '', ...lines] = block.match(/[^\n]+\n?|\n/g) ?? []
  const closing = lines.pop() ?? ''
  const found = findFrontMatterEntries(lines.map((line) => line.trimEnd()))
  const changes = new Map(entries)
  const done = new Set<string>()
  // From behind, so that the places of the others stay the same. Of a key that is there twice, the last one counts.
  for (const entry of found.toReversed()) {
    const { key, from } = entry
    let { to } = entry
    let yaml = changes.get(key)
    if (!changes.has(key) || (done.has(key) && yaml !== undefined)) continue
    // What is out of place below must not become a part of the new value, nor of the key above a removed one.
    if (yaml === undefined) while (CONTINUED.test(lines[to] ?? '')) to++
    else if (FOLDED.test(lines[to] ?? '') && !/^["[]/.test(yaml)) yaml = JSON.stringify(yaml)
    lines.splice(from, to - from, ...replaceEntry(lines, entry, yaml))
    done.add(key)
  }
  const added = writeEntries(entries.filter(([key]) => !done.has(key)))
  lines.push(...added.map((line) => line + lineEndOf(opening)))
  const body = text.slice(block.length)
  return lines.some((line) => line.trim()) ? [opening, ...lines, closing].join('') + body : body
}
