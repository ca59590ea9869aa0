import type { DelimiterType, InlineContext, MarkdownConfig } from '@lezer/markdown'

const openBracket = 91
const equals = 61
const blank = /\s/

const highlight: DelimiterType = { resolve: 'Highlight', mark: 'HighlightMark' }

/** [[target|alias]] on one line. */
function parseWikiLink(context: InlineContext, next: number, at: number): number {
  if (next !== openBracket || context.char(at + 1) !== openBracket) return -1
  const text = context.slice(at + 2, context.end)
  const length = text.indexOf(']]')
  if (length < 1) return -1
  const inside = text.slice(0, length)
  if (inside.includes('\n') || inside.includes('\r')) return -1
  const pipe = inside.indexOf('|')
  if (pipe === 0) return -1
  const from = at + 2
  const to = from + length
  const targetEnd = pipe < 0 ? to : from + pipe
  const parts = [context.elt('WikiLinkMark', at, from), context.elt('WikiLinkTarget', from, targetEnd)]
  if (pipe > 0) {
    parts.push(context.elt('WikiLinkMark', targetEnd, targetEnd + 1), context.elt('WikiLinkAlias', targetEnd + 1, to))
  }
  parts.push(context.elt('WikiLinkMark', to, to + 2))
  return context.addElement(context.elt('WikiLink', at, to + 2, parts))
}

/** ==text== without blanks at its inner edges. */
function parseHighlightMark(context: InlineContext, next: number, at: number): number {
  if (next !== equals || context.char(at + 1) !== equals) return -1
  const before = context.slice(at - 1, at)
  const after = context.slice(at + 2, at + 3)
  const opens = after !== '' && !blank.test(after)
  const closes = at > context.offset && !blank.test(before)
  return context.addDelimiter(highlight, at, at + 2, opens, closes)
}

export const wikiLinkHighlightExtension: MarkdownConfig = {
  defineNodes: ['WikiLink', 'WikiLinkMark', 'WikiLinkTarget', 'WikiLinkAlias', 'Highlight', 'HighlightMark'],
  parseInline: [
    { name: 'WikiLink', parse: parseWikiLink, before: 'Link' },
    { name: 'Highlight', parse: parseHighlightMark, before: 'Emphasis' },
  ],
}
