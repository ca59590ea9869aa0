import type { Text } from '@codemirror/state'
import { getDocText } from '#editor/dialect/index.ts'
import { localDateKey } from '#shared/paths/index.ts'

const TIMELINE_COLORS: Record<string, string> = {
  red: '#ef4444',
  orange: '#f97316',
  amber: '#f59e0b',
  yellow: '#eab308',
  lime: '#84cc16',
  green: '#22c55e',
  emerald: '#10b981',
  teal: '#14b8a6',
  cyan: '#06b6d4',
  sky: '#0ea5e9',
  blue: '#3b82f6',
  indigo: '#6366f1',
  violet: '#8b5cf6',
  purple: '#a855f7',
  fuchsia: '#d946ef',
  pink: '#ec4899',
  rose: '#f43f5e',
  slate: '#64748b',
  gray: '#6b7280',
  zinc: '#71717a',
}
const defaultColors = ['green', 'blue', 'amber', 'pink', 'violet', 'cyan', 'orange', 'teal'].map(
  (name) => TIMELINE_COLORS[name]!,
)

export interface TimelineItem {
  description: string
  start: Date
  /** Not before the start. */
  end: Date
  /** The item's line among those of its block, from 0. */
  lineIndex: number
  color: string
}

export interface TimelineBlock {
  /** From its opening line to the end of its closing one. */
  from: number
  to: number
  items: TimelineItem[]
  /** The number of the opening line. */
  lineNumber: number
}

export function parseTimelineDate(text: string): Date | null {
  const [, year, month, day] = /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(text) ?? []
  const date = year ? new Date(Number(year), Number(month) - 1, Number(day)) : new Date(text)
  return Number.isNaN(+date) ? null : date
}

export function parseTimelineColor(text: string): string | null {
  const color = text.toLowerCase()
  if (/^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/.test(color)) return color
  return Object.hasOwn(TIMELINE_COLORS, color) ? TIMELINE_COLORS[color]! : null
}

const timelineFields = (line: string): string[] => line.split('|').map((field) => field.trim())

/** Reads "Design | 2024-03-01 | 2024-03-05 | purple"; null for what is no item. */
export function parseTimelineLine(
  text: string,
  lineIndex: number,
): (Omit<TimelineItem, 'color'> & { color: string | null }) | null {
  const [description, from = '', to = '', color = ''] = timelineFields(text)
  const start = from ? parseTimelineDate(from) : null
  const end = to ? parseTimelineDate(to) : start
  if (!description || !start || !end) return null
  return { description, start, end: end < start ? start : end, lineIndex, color: parseTimelineColor(color) }
}

/** Returns an item's line with other dates. The rest of it stays, and so does a date that already means its day. */
export function withItemDates(line: string, start: Date, end: Date): string {
  const fields = line.split('|')
  if (fields.length === 2) fields.splice(1, 1, `${fields[1]!.trimEnd()} `, '')
  for (const [index, day] of [start, end].entries()) {
    const field = fields[index + 1] ?? ''
    const written = field.trim()
    const known = written ? parseTimelineDate(written) : null
    const key = localDateKey(day)
    if (known && localDateKey(known) === key) continue
    const isLast = index + 2 === fields.length
    fields[index + 1] = written ? field.replace(written, key) : ` ${key}${isLast ? '' : ' '}`
  }
  return fields.join('|')
}

function readItems(lines: readonly string[]): TimelineItem[] {
  const items: TimelineItem[] = []
  for (const [index, line] of lines.entries()) {
    const text = line.trim()
    const item = text === '' || /^(?:#|\/\/)/.test(text) ? null : parseTimelineLine(text, index)
    if (item) items.push({ ...item, color: item.color ?? defaultColors[items.length % defaultColors.length]! })
  }
  return items
}

const OPENING = /^[ \t]*:::timeline[ \t]*$/gim
const CLOSING = /^\s*:::\s*$/

function readBlocks(doc: Text): TimelineBlock[] {
  const blocks: TimelineBlock[] = []
  const text = getDocText(doc)
  if (!text.includes(':::')) return blocks
  let readTo = -1
  for (const { index } of text.matchAll(OPENING)) {
    if (index < readTo) continue
    const { number: lineNumber, from } = doc.lineAt(index)
    const lines: string[] = []
    let closing = lineNumber + 1
    while (closing <= doc.lines && !CLOSING.test(doc.line(closing).text)) lines.push(doc.line(closing++).text)
    // What would close a later block would have closed this one.
    if (closing > doc.lines) break
    readTo = doc.line(closing).to
    blocks.push({ from, to: readTo, items: readItems(lines), lineNumber })
  }
  return blocks
}

const known = new WeakMap<Text, TimelineBlock[]>()

export function findTimelineBlocks(doc: Text): TimelineBlock[] {
  let blocks = known.get(doc)
  if (!blocks) known.set(doc, (blocks = readBlocks(doc)))
  return blocks
}
