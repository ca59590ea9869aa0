import { withoutNoteSuffix } from '../paths/path-text.ts'
import type { IpcResult } from '../result.ts'
import { fenceWalker } from './fences.ts'
import { frontMatterLength } from './front-matter.ts'
import { codeMarksAfter, isStructuralLine } from './prose.ts'
import { contextOf } from './wikilinks.ts'

/** Names so common that nearly every mention would mean something else. */
export const UNLINKED_MENTION_SKIP_NAMES: ReadonlySet<string> = new Set([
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

/** Matches the name, and whatever opens or closes links and inline code. */
const namePattern = (name: string) => new RegExp(`(${wordPattern(name)})|\\[\\[|\\]\\]|\`\`?`, 'giu')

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

function* matchesIn(line: string, pattern: RegExp): Generator<NameMatch> {
  let depth = 0
  let codeMarks = ''
  for (const { 0: text, 1: name, index } of line.matchAll(pattern)) {
    if (name !== undefined) {
      const end = index + text.length
      yield { start: index, end, linked: depth > 0 || endsLink(line, end), inCode: codeMarks !== '' }
    } else if (text === '[[') depth++
    else if (text === ']]') depth--
    else codeMarks = codeMarksAfter(codeMarks, text)
  }
}

export interface Mention {
  lineNumber: number
  context: string
}

const INDENTED = /^(?: {4}|\t)/
const LIST_ITEM = /^\s*[-*+]\s/

interface MentionSearch {
  limit: number
  /** Also in code, properties and other lines that are no sentences. */
  everywhere?: boolean
}

/** Where a note names another one without a link. */
export function findMentions(text: string, noteName: string, { limit, everywhere }: MentionSearch): Mention[] {
  const name = withoutNoteSuffix(noteName)
  const holdsName = (part: string) => part.toLowerCase().includes(name.toLowerCase())
  if (limit <= 0 || !holdsName(text)) return []
  const pattern = namePattern(name)
  const mentions: Mention[] = []
  const lines = text.split('\n')
  const isCode = fenceWalker()
  const isSentence = (line: string) =>
    !isCode(line) && (!INDENTED.test(line) || LIST_ITEM.test(line)) && !isStructuralLine(line)
  for (let index = everywhere ? 0 : frontMatterLength(lines); index < lines.length; index++) {
    const line = lines[index]!
    if ((!everywhere && !isSentence(line)) || !holdsName(line)) continue
    for (const match of matchesIn(line, pattern)) {
      if (match.linked || (match.inCode && !everywhere)) continue
      mentions.push({ lineNumber: index + 1, context: contextOf(line, match.start, match.end) })
      if (mentions.length === limit) return mentions
    }
  }
  return mentions
}

export type LinkedMention = IpcResult<{ line: string; text: string }>

/** Makes a link of the first mention on a line (from 1) that is neither a link nor code; all else stays as it is. */
export function linkMention(text: string, lineNumber: number, noteName: string): LinkedMention {
  const refuse = (error: string) => ({ success: false, error }) as const
  const lines = text.split('\n')
  const line = lines[lineNumber - 1]
  if (line === undefined) return refuse('line out of range')
  const matches = [...matchesIn(line, namePattern(withoutNoteSuffix(noteName)))]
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
