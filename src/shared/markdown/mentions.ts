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

/** Matches the name as a word of its own, and whatever opens or closes links and inline code. */
function namePattern(name: string): RegExp {
  const escaped = name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
  return new RegExp(`(?<![\\p{L}\\p{N}_])(${escaped})(?![\\p{L}\\p{N}_])|\\[\\[|\\]\\]|\`\`?`, 'giu')
}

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

/** Where the sentences of a note name another one without a link. */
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

export type LinkedMention = IpcResult<{ line: string; text: string }>

/** Makes a link of the first mention on a line (from 1); the rest of the text keeps every character. */
export function linkMention(text: string, lineNumber: number, noteName: string): LinkedMention {
  const refuse = (error: string) => ({ success: false, error }) as const
  const lines = text.split('\n')
  const line = lines[lineNumber - 1]
  if (line === undefined) return refuse('line out of range')
  const [match] = matchesIn(line, namePattern(withoutNoteSuffix(noteName)))
  if (!match) return refuse('no match on line')
  if (match.linked) return refuse('already linked')
  if (match.inCode) return refuse('inside code')
  const changed = `${line.slice(0, match.start)}[[${line.slice(match.start, match.end)}]]${line.slice(match.end)}`
  lines[lineNumber - 1] = changed
  return { success: true, line: changed.replace(/\r$/, ''), text: lines.join('\n') }
}
