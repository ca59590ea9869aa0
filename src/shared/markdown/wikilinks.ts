import { withoutDirectionMarks } from '../language/direction-marks.ts'
import { withoutNoteSuffix } from '../paths/path-text.ts'

export interface ExtractedWikilink {
  /** With folder and heading, and without marks of direction. */
  name: string
  alias?: string
  /** From 1. */
  lineNumber: number
  /** The text around the link. */
  context: string
}

/** The `name` of links to this note. */
export const linkedName = (noteName: string): string => withoutDirectionMarks(withoutNoteSuffix(noteName))

const CONTEXT_LENGTH = 50

/** The line's text around a match, with dots where it was cut. */
export function contextOf(line: string, start: number, end: number): string {
  const from = Math.max(start - CONTEXT_LENGTH, 0)
  const to = end + CONTEXT_LENGTH
  return `${from > 0 ? '...' : ''}${line.slice(from, to).trim()}${to < line.length ? '...' : ''}`
}

/**
 * Every [[name]] and [[name|alias]], embeds and those in code included. Written without a pattern: a long line of
 * nothing but "[" would keep one busy for minutes.
 */
export function extractWikilinks(text: string): ExtractedWikilink[] {
  const links: ExtractedWikilink[] = []
  if (!text.includes('[[')) return links
  for (const [index, line] of text.split('\n').entries()) {
    let next = 0
    for (let start = line.indexOf('[['); start !== -1; start = line.indexOf('[[', next)) {
      next = start + 2
      if (line[next] === '|') continue
      const close = line.indexOf(']', next)
      if (close === -1) break
      const [target = '', ...aliases] = line.slice(next, close).split('|')
      const alias = aliases.join('|')
      next = close
      if (!target || line[close + 1] !== ']' || (aliases.length > 0 && !alias)) continue
      next = close + 2
      links.push({
        // In tables, the pipe has a backslash before it.
        name: withoutDirectionMarks(alias ? target.replace(/\\$/, '') : target).trim(),
        ...(alias && { alias: alias.trim() }),
        lineNumber: index + 1,
        context: contextOf(line, start, next),
      })
    }
  }
  return links
}
