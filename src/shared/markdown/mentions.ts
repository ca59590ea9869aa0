import { withoutNoteSuffix } from '../paths/path-text.ts'
import type { IpcResult } from '../result.ts'
import { fenceWalker } from './fences.ts'
import { frontMatterLength } from './front-matter.ts'
import { codeMarksAfter, isStructuralLine } from './prose.ts'
import { contextOf } from './wikilinks.ts'

/** Names so common that nearly every mention would mean something else. */
const UNLINKED_MENTION_SKIP_NAMES: ReadonlySet<string> = new Set([
  'inbox',
  'notes',
  'scratch',
  'scratchpad',
  'daily',
  'today',
  'tomorrow',
  'yesterday',
  'todo',
  'tasks',
  'ideas',
  'archive',
  'untitled',
  'readme',
  'index',
  'home',
  'main',
])

const DATE_NAME = /^\d{4}-\d{1,2}-\d{1,2}$/

/** Is it worth looking for plain mentions of a note of this name? */
export function isSearchedForMentions(noteName: string): boolean {
  const name = withoutNoteSuffix(noteName)
  return name.length >= 3 && !DATE_NAME.test(name) && !UNLINKED_MENTION_SKIP_NAMES.has(name.toLowerCase())
}

const escaped = (name: string) => name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')

/** A pattern for the name as a word of its own, in any script and letter case. */
export const wordPattern = (name: string): string =>
  `(?<![\\p{L}\\p{M}\\p{N}_])${escaped(name)}(?![\\p{L}\\p{M}\\p{N}_])`

/** A pattern for whole links to a note of this name. */
export const linkPattern = (name: string): string => `\\[\\[(?:[^\\]|#]*/)?${escaped(name)}[^\\]]*\\]\\]`

const ENDS_IN_WORD = /[\p{L}\p{M}\p{N}_]$/u
const BEGINS_WITH_WORD = /^[\p{L}\p{M}\p{N}_]/u

/** The same as in `wordPattern`, which takes milliseconds to compile. A letter may take two units. */
const isWord = (line: string, start: number, end: number) =>
  !ENDS_IN_WORD.test(line.slice(Math.max(0, start - 2), start)) && !BEGINS_WITH_WORD.test(line.slice(end, end + 2))

/** Matches the name, also within words, and whatever opens or closes links and inline code. */
const namePattern = (name: string) => new RegExp(`(${escaped(name)})|\\[\\[|\\]\\]|\`\`?`, 'giu')

interface NameMatch {
  start: number
  end: number
  linked: boolean
  inCode: boolean
}

/** Is the text from here on the end of a link, such as "|alias]]"? */
function endsLink(line: string, from: number): boolean {
  const next = /\s*([|\]])/y
  next.lastIndex = from
  const found = next.exec(line)
  if (!found) return false
  return line.startsWith(']]', found[1] === '|' ? line.indexOf(']', next.lastIndex) : next.lastIndex - 1)
}

function matchesIn(line: string, pattern: RegExp): NameMatch[] {
  const matches: NameMatch[] = []
  let depth = 0
  let codeMarks = ''
  pattern.lastIndex = 0
  for (let found = pattern.exec(line); found; found = pattern.exec(line)) {
    const { 0: text, 1: name, index: start } = found
    const end = start + text.length
    if (name !== undefined) {
      if (isWord(line, start, end))
        matches.push({ start, end, linked: depth > 0 || endsLink(line, end), inCode: codeMarks !== '' })
      else pattern.lastIndex = start + 1
    } else if (text === '[[') depth++
    else if (text === ']]') depth--
    else codeMarks = codeMarksAfter(codeMarks, text)
  }
  return matches
}

export interface Mention {
  lineNumber: number
  context: string
}

const INDENTED = /^(?: {4}|\t)/
const LIST_ITEM = /^\s*[-*+]\s/

/** Returns the sentences of a note that name another note without a link. */
export function findMentions(text: string, noteName: string, limit: number): Mention[] {
  const name = withoutNoteSuffix(noteName)
  if (limit <= 0 || !text.toLowerCase().includes(name.toLowerCase())) return []
  const pattern = namePattern(name)
  const mentions: Mention[] = []
  const lines = text.split('\n')
  const isCode = fenceWalker()
  for (let index = frontMatterLength(lines); index < lines.length; index++) {
    const line = lines[index]!
    if (isCode(line) || (INDENTED.test(line) && !LIST_ITEM.test(line)) || isStructuralLine(line)) continue
    for (const match of matchesIn(line, pattern)) {
      if (match.linked || match.inCode) continue
      mentions.push({ lineNumber: index + 1, context: contextOf(line, match.start, match.end) })
      if (mentions.length === limit) return mentions
    }
  }
  return mentions
}

/** The same also in code, properties and all other lines, for many texts: reads only the lines that hold the name. */
export function anyMentionFinder(noteName: string): (text: string, limit: number) => Mention[] {
  const name = withoutNoteSuffix(noteName)
  const pattern = namePattern(name)
  const plainName = new RegExp(escaped(name), 'giu')
  return (text, limit) => {
    const mentions: Mention[] = []
    let lineNumber = 1
    let counted = 0
    plainName.lastIndex = 0
    for (let found = plainName.exec(text); found && mentions.length < limit; found = plainName.exec(text)) {
      for (
        let next = text.indexOf('\n', counted);
        next >= 0 && next < found.index;
        next = text.indexOf('\n', counted)
      ) {
        lineNumber++
        counted = next + 1
      }
      const close = text.indexOf('\n', found.index)
      const line = text.slice(counted, close < 0 ? undefined : close)
      for (const { start, end, linked } of matchesIn(line, pattern))
        if (!linked) mentions.push({ lineNumber, context: contextOf(line, start, end) })
      if (close < 0) break
      plainName.lastIndex = close
    }
    return mentions.slice(0, limit)
  }
}

export type LinkedMention = IpcResult<{ line: string; text: string }>

/** Makes a link of the first mention on a line (from 1) that is neither a link nor code; all else stays as it is. */
export function linkMention(text: string, lineNumber: number, noteName: string): LinkedMention {
  const refuse = (error: string) => ({ success: false, error }) as const
  const lines = text.split('\n')
  const line = lines[lineNumber - 1]
  if (line === undefined) return refuse('line out of range')
  const matches = matchesIn(line, namePattern(withoutNoteSuffix(noteName)))
  if (!matches.length) return refuse('no match on line')
  const plain = matches.filter(({ linked }) => !linked)
  if (!plain.length) return refuse('already linked')
  const isCode = fenceWalker()
  const isFenced = lines.slice(0, lineNumber).map(isCode).at(-1)
  const match = plain.find(({ inCode }) => !inCode)
  if (isFenced || !match) return refuse('inside code')
  const changed = `${line.slice(0, match.start)}[[${line.slice(match.start, match.end)}]]${line.slice(match.end)}`
  lines[lineNumber - 1] = changed
  return { success: true, line: changed.replace(/\r$/, ''), text: lines.join('\n') }
}
