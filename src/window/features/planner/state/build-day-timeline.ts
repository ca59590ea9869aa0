import {
  calendarLinkOf,
  resolveBlockType,
  type PlannerBlockType,
  type SeriesOccurrence,
  type TimeBlock,
} from '#core/planner/index.ts'

export interface DayTimelineInput {
  /** Without the lines that are tasks, too. */
  blocks: readonly TimeBlock[]
  occurrences: readonly SeriesOccurrence[]
  tasks?: readonly { id: string; start: number; end: number; title: string; done: boolean }[]
  events: readonly { key: string; start: number; end: number; title: string; conferenceUrl: string | null }[]
  types: readonly PlannerBlockType[]
  /** Minutes of the day, as all times here. */
  now: number
}

export interface DayTimelineItem {
  key: string
  kind: 'block' | 'task' | 'event'
  start: number
  end: number
  title: string
  color: string | null
  done: boolean
  attachments: number
  conferenceUrl: string | null
  /** It has started and not ended. */
  now: boolean
}

/** What is left of a day, in its order. */
export function buildDayTimeline(input: DayTimelineInput): DayTimelineItem[] {
  const { blocks, occurrences, tasks = [], events, types, now } = input
  const linked = new Set(blocks.map(calendarLinkOf))
  const plain = { color: null, done: false, attachments: 0, conferenceUrl: null }
  const typed = ({ title, tag }: { title: string; tag: string | null }) => {
    const { type, title: shown } = resolveBlockType(title, tag, types)
    return { title: shown, color: type?.color ?? null }
  }
  const entries: Omit<DayTimelineItem, 'now'>[] = [
    ...blocks.map((block) => ({
      ...plain,
      ...typed(block),
      key: `b:${block.line}:${block.start}`,
      kind: 'block' as const,
      start: block.start,
      end: block.end,
      done: block.done,
      attachments: block.attachments.length,
    })),
    ...occurrences.map((occurrence) => ({
      ...plain,
      ...typed(occurrence),
      key: `o:${occurrence.seriesId}`,
      kind: 'block' as const,
      start: occurrence.start,
      end: occurrence.end,
    })),
    ...tasks.map(({ id, start, end, title, done }) => ({
      ...plain,
      key: `t:${id}`,
      kind: 'task' as const,
      start,
      end,
      title,
      done,
    })),
    // An event with a block of its own is shown by the block.
    ...events
      .filter(({ key }) => !linked.has(key))
      .map(({ key, start, end, title, conferenceUrl }) => ({
        ...plain,
        key: `e:${key}`,
        kind: 'event' as const,
        start,
        end,
        title,
        conferenceUrl: conferenceUrl || null,
      })),
  ]
  return entries
    .filter(({ end }) => end > now)
    .map((entry) => ({ ...entry, now: entry.start <= now }))
    .sort((one, other) => one.start - other.start || one.end - other.end)
}
