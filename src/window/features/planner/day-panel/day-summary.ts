import type { PlannerDay, SeriesOccurrence, TimeBlock } from '#core/planner/index.ts'
import type { ActionItem } from '#core/tasks/index.ts'
import { parseTaskLine } from '#shared/markdown/index.ts'
import { addDaysToDate, parseLocalDate } from '#shared/paths/index.ts'
import { toLocalDateOrNull } from '../planner-view.ts'

const MOST = 8

export interface PlannedEntry {
  key: string
  start: number
  title: string
  tag: string | null
  done: boolean
  block?: TimeBlock
  occurrence?: SeriesOccurrence
}

export function plannedEntries(day: PlannerDay, occurrences: readonly SeriesOccurrence[]): PlannedEntry[] {
  const blocks = day.blocks.map((block) => ({
    ...pick(block),
    key: `${block.line}:${block.raw}`,
    done: block.done,
    block,
  }))
  const repeated = occurrences.map((occurrence) => ({
    ...pick(occurrence),
    key: `${occurrence.seriesId}:${occurrence.date}`,
    done: false,
    occurrence,
  }))
  return [...blocks, ...repeated].toSorted((a, b) => a.start - b.start)
}

const pick = ({ start, title, tag }: TimeBlock | SeriesOccurrence) => ({ start, title, tag })

/** What a task says, without its dates and ids. */
export const taskTitle = ({ text }: ActionItem): string => parseTaskLine(`- [x] ${text}`)?.description ?? text

function firstFew<Entry>(entries: Iterable<Entry>, fits: (entry: Entry) => boolean): Entry[] {
  const found: Entry[] = []
  for (const entry of entries) {
    if (fits(entry)) found.push(entry)
    if (found.length === MOST) break
  }
  return found
}

interface ChangedNote {
  path: string
  modified: Date
  isDirectory: boolean
}

/** The notes that were last written on a date, without its own. */
export function notesOfDate<Note extends ChangedNote>(notes: readonly Note[], date: string, ownPath: string | null) {
  const [from, to] = [date, addDaysToDate(date, 1)].map((day) => parseLocalDate(day).getTime()) as [number, number]
  return firstFew(notes, ({ path, modified, isDirectory }) => {
    const time = modified.getTime()
    return time >= from && time < to && !isDirectory && path !== ownPath && /\.md$/i.test(path)
  })
}

export const tasksFinishedOn = (tasks: Iterable<ActionItem>, date: string): ActionItem[] =>
  firstFew(tasks, ({ status, completed_at }) => status === 'done' && toLocalDateOrNull(completed_at) === date)
