import type { FindMatch } from '#shared/channels/search.ts'

/** Neither the signs of bold text nor the ends of lines are the same in a snippet and in its note. */
const plain = (text: string) => text.replaceAll('**', '').replaceAll('\r\n', '\n')

const lineFeeds = (text: string) => text.split('\n').length - 1

/** Without the front matter above the first match, of which the snippet may have only the end. */
export function withoutDataAbove(snippet: string): string {
  const match = Math.max(0, snippet.indexOf('**'))
  return (
    snippet
      .slice(0, match)
      .split(/\n---\r?\n/)
      .at(-1)! + snippet.slice(match)
  )
}

/** The line, from 1, in which the first match of the snippet stands; null when the note has changed since. */
export function lineOfSnippet(text: string, snippet: string): number | null {
  const found = snippet.replace(/^\.\.\.|\.\.\.$/g, '')
  const at = plain(text).indexOf(plain(found))
  if (at < 0 || !found.includes('**')) return null
  return 1 + lineFeeds(plain(text).slice(0, at)) + lineFeeds(plain(found.slice(0, found.indexOf('**'))))
}

/** The line of the match, from 1, or the nearest with the same words if others were written or deleted above it. */
export function lineOfMatch(text: string, { lineNumber, lineContent }: Pick<FindMatch, 'lineNumber' | 'lineContent'>) {
  const lines = text.split('\n')
  const isSame = (line: number) => lines[line - 1]?.trimEnd() === lineContent.trimEnd()
  for (let away = 0; away < lines.length; away++)
    for (const line of [lineNumber + away, lineNumber - away]) if (isSame(line)) return line
  return lineNumber
}
