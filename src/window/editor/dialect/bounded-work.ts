import type { BlockContext, InlineContext, Line, MarkdownConfig } from '@lezer/markdown'

const space = 32
const lineFeed = 10
const marks = new Set(Array.from('\\`<&*_~=[]!', (mark) => mark.charCodeAt(0)))

/** More marks than any paragraph that people write. */
const MOST_MARKS = 5000
const DEEPEST = 100

/** Steps over spaces at once. At each of them the stock parser looks whether a line break follows them all. */
function skipSpaces(context: InlineContext, next: number, at: number): number {
  if (next !== space) return -1
  let end = at + 1
  while (context.char(end) === space) end++
  return context.char(end) === lineFeed ? -1 : end
}

const markCounts = new WeakMap<InlineContext, number>()

/** Each mark is compared with all before it, so those behind the first thousands are plain text. */
function skipTooManyMarks(context: InlineContext, next: number, at: number): number {
  if (!marks.has(next)) return -1
  const count = (markCounts.get(context) ?? 0) + 1
  markCounts.set(context, count)
  return count > MOST_MARKS ? at + 1 : -1
}

/** Treats deeper quotes and lists as plain text, since functions that read the tree call themselves for each level. */
function endNesting(context: BlockContext, line: Line): boolean {
  if (context.depth < DEEPEST) return false
  const from = context.lineStart + line.pos
  const text = line.text.slice(line.pos)
  context.addElement(context.elt('Paragraph', from, from + text.length, context.parser.parseInline(text, from)))
  context.nextLine()
  return true
}

/** Keeps texts that nobody would write by hand from hanging the window. */
export const boundedWork: MarkdownConfig = {
  parseInline: [
    { name: 'Spaces', parse: skipSpaces, before: 'Escape' },
    { name: 'TooManyMarks', parse: skipTooManyMarks, before: 'Escape' },
  ],
  parseBlock: [{ name: 'EndOfNesting', parse: endNesting, before: 'LinkReference' }],
}
