import type { BlockContext, InlineContext, LeafBlock, LeafBlockParser, Line, MarkdownConfig } from '@lezer/markdown'

const space = 32
const lineFeed = 10
const openingParenthesis = 40
const closingBracket = 93
const marks = new Set(Array.from('\\`<&*_~=[]!', (mark) => mark.charCodeAt(0)))

/** More marks than any paragraph that people write. */
const MOST_MARKS = 5000
const DEEPEST = 100

/** Letters. A paragraph is read anew with each key in it, and logs without blank lines have megabytes. */
const LONGEST_TEXT = 100_000

/** Longer texts get no formatting, unless pictures that are stored in the text itself make them so long. */
function skipLongText({ text, offset, end }: InlineContext, _next: number, at: number): number {
  return at === offset && text.length > LONGEST_TEXT && !text.includes(';base64,') ? end : -1
}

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

/** The addresses of pictures that are stored in the text itself are longer. */
const LONGEST_ADDRESS = 1000
const MOST_LONG_ADDRESSES = 100
const longAddressCounts = new WeakMap<InlineContext, number>()

/**
 * Behind each "](" the stock parser reads an address up to the next blank. In a text without blanks this would take long,
 * so only the first hundred long addresses belong to links.
 */
function skipLongAddresses(context: InlineContext, next: number, at: number): number {
  if (next !== closingBracket || context.char(at + 1) !== openingParenthesis) return -1
  const limit = at + LONGEST_ADDRESS
  let end = at + 2
  while (end < limit && context.char(end) > space) end++
  if (end < limit) return -1
  const count = (longAddressCounts.get(context) ?? 0) + 1
  longAddressCounts.set(context, count)
  return count > MOST_LONG_ADDRESSES ? at + 1 : -1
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

/** The lines of the longest definition of a link that people write, title included. */
const LONGEST_DEFINITION = 100

/**
 * While a paragraph that begins with "[" may still define a link, the stock parser reads all of it anew for each line. A
 * list of data would take minutes.
 */
function endLinkDefinition(_context: BlockContext, leaf: LeafBlock): LeafBlockParser | null {
  if (!leaf.content.startsWith('[')) return null
  // The parser for definitions is the next to join the list.
  const place = leaf.parsers.length + 1
  let lines = 0
  return {
    nextLine() {
      if (++lines === LONGEST_DEFINITION) leaf.parsers = leaf.parsers.toSpliced(place, 1)
      return false
    },
    finish: () => false,
  }
}

/** Keeps texts that nobody would write by hand from hanging the window. */
export const boundedWork: MarkdownConfig = {
  parseInline: [
    { name: 'LongText', parse: skipLongText, before: 'Escape' },
    { name: 'Spaces', parse: skipSpaces, before: 'Escape' },
    { name: 'TooManyMarks', parse: skipTooManyMarks, before: 'Escape' },
    { name: 'LongAddresses', parse: skipLongAddresses, before: 'Escape' },
  ],
  parseBlock: [
    { name: 'EndOfNesting', parse: endNesting, before: 'LinkReference' },
    { name: 'EndOfDefinition', leaf: endLinkDefinition, before: 'LinkReference' },
  ],
}
