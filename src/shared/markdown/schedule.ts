import { fenceWalker } from './fences.ts'
import { parseTaskLine } from './task-line.ts'
import { END_OF_DAY, parseMinutesOfDay } from './time-range.ts'

/** A line of a note's schedule, such as "- 09:00 - 10:30 Write the report #deep-work @series:k3x9ab". */
export interface TimeBlockLine {
  raw: string
  indent: string
  /** Minutes of the day. */
  start: number
  end: number
  title: string
  tag: string | null
  /** Values by lower-cased key, in the order written. */
  fields: Record<string, string>
  /** What stands in its checkbox; null when it has none. */
  symbol: string | null
  isTask: boolean
  done: boolean
}

const BLOCK = /^(\s*)[-*+]\s+(?:\[([ xX/-])\]\s+)?(\d{1,2})[:.](\d{2})\s*[-–—]+\s*(\d{1,2})[:.](\d{2})\s+(\S.*)$/
const FIELD = /\s@([A-Za-z][A-Za-z0-9_-]*):(\S+)$/
const TAG = /\s#([A-Za-z0-9][A-Za-z0-9_-]*)$/

export function parseTimeBlockLine(line: string): TimeBlockLine | null {
  const match = BLOCK.exec(line.trimEnd())
  if (!match) return null
  const start = parseMinutesOfDay(match[3]!, match[4]!)
  const end = parseMinutesOfDay(match[5]!, match[6]!, END_OF_DAY)
  if (start === null || end === null || end <= start) return null

  let title = match[7]!
  const taken: [string, string][] = []
  for (let field = FIELD.exec(title); field; field = FIELD.exec(title)) {
    taken.unshift([field[1]!.toLowerCase(), field[2]!])
    title = title.slice(0, field.index).trimEnd()
  }
  const tag = TAG.exec(title)
  if (tag) title = title.slice(0, tag.index).trimEnd()
  const symbol = match[2]
  return {
    raw: line,
    indent: match[1]!,
    start,
    end,
    title,
    tag: tag?.[1] ?? null,
    fields: Object.fromEntries(taken),
    symbol: symbol ?? null,
    isTask: symbol !== undefined,
    done: symbol === 'x' || symbol === 'X',
  }
}

const HEADING = /^(#{1,6})\s+(\S.*)$/

const hasOwnDate = (line: string): boolean => {
  const fields = parseTaskLine(line)?.fields
  return Boolean(fields?.scheduled ?? fields?.due)
}

/**
 * Indexes of the time blocks under "Schedule" headings: plans for a day, and no tasks. A line with a date of its own is a
 * task wherever it stands.
 */
export function scheduleBlockLines(lines: readonly string[]): Set<number> {
  const found = new Set<number>()
  const isCode = fenceWalker()
  let level = 0
  for (const [index, line] of lines.entries()) {
    if (isCode(line)) continue
    const heading = HEADING.exec(line.trimEnd())
    if (heading) {
      const depth = heading[1]!.length
      if (heading[2]!.toLowerCase() === 'schedule') level = depth
      else if (depth <= level) level = 0
    } else if (level > 0 && parseTimeBlockLine(line) && !hasOwnDate(line)) {
      found.add(index)
    }
  }
  return found
}
