import { matchInSight } from '#core/search/index.ts'
import { withoutDataAbove } from './snippet-line.ts'

/** Reads as one line: without line breaks and the signs that begin a heading, a quote or a list. */
const asLine = (text: string) =>
  text
    .replace(/^[ \t]*(?:#{1,6}|>|[-*+](?: \[.\])?|\d+\.)[ \t]+/gm, '')
    .replace(/\[\[|\]\]/g, '')
    .replace(/\s+/g, ' ')

const MOST_BEFORE = 60

/** The parts between a pair of "**" are the matches. */
export function SnippetHighlight({ text }: { text: string }) {
  const parts = asLine(withoutDataAbove(text)).split('**')
  // The last one has no partner.
  if (parts.length % 2 === 0) parts.push(parts.splice(-2).join('**'))
  return matchInSight(parts, MOST_BEFORE).map((part, at) => (at % 2 ? <mark key={at}>{part}</mark> : part))
}

const MOST_SHOWN = 120

export const plainSnippet = (text: string): string => `${asLine(text.replaceAll('**', '')).slice(0, MOST_SHOWN)}...`
