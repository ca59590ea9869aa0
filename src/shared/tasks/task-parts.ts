import type { SqlValue } from '../channels/results.ts'
import { type DailyNotePlace, formatDailyNoteName } from '../paths/daily-notes.ts'
import { addDaysToDate, parseLocalDate } from '../paths/date-keys.ts'

/** A part of the vault's tasks, described by an SQL condition. */
export interface TaskPart {
  condition: string
  values: SqlValue[]
  /** The query has to read all rows, since no database index helps. */
  isLong?: boolean
}

/** A task stays due for so many days after the day for which it was planned. */
const DAYS_LEFT_OVER = 7

const OPEN = "status NOT IN ('done', 'cancelled')"

/** In an old vault, these are few compared with the finished ones. */
export const OPEN_TASKS: TaskPart = { condition: OPEN, values: [], isLong: true }

const anyOf = (conditions: readonly string[]) => `(${conditions.join(' OR ')})`
const each = (values: readonly unknown[]) => values.map(() => '?').join(', ')

/** Tasks of daily notes belong to the note's day. */
function inDailyNotes(days: readonly string[], { vaultPath, folder, dateFormat }: DailyNotePlace): TaskPart {
  const prefix = [...`${vaultPath}/${folder}/`]
  const names = days.map((day) => formatDailyNoteName(parseLocalDate(day), dateFormat).slice(0, 10))
  const start = names[0]!.length
  // Shorter names are dates written without zeros.
  const condition = `substr(note_path, 1, ?) = ? AND (substr(note_path, ?, ?) IN (${each(names)}) OR length(note_path) < ?)`
  const values = [prefix.length, prefix.join(''), prefix.length + 1, start, ...names, prefix.length + start + 3]
  return { condition, values }
}

/**
 * Whatever the plan of these days and the list of today may show, and a little more. Only the text knows all dates of a
 * task, and which ones others wait for.
 */
export function tasksOfDays(shown: readonly string[], today: string, place: DailyNotePlace): TaskPart {
  const leftOver = Array.from({ length: DAYS_LEFT_OVER + 1 }, (_, back) => addDaysToDate(today, -back))
  const days = [...new Set([...shown, ...leftOver])].sort()
  const months = [...new Set(days.map((day) => day.slice(0, 7)))]
  const daily = inDailyNotes(days, place)
  const condition = anyOf([
    'due_date >= ? AND due_date < ?',
    `${OPEN} AND (due_date < ? OR instr(text, '🆔') OR instr(text, 'id::'))`,
    ...months.map(() => 'instr(text, ?)'),
    daily.condition,
  ])
  const [first = today, last = first] = [shown[0], shown.at(-1)]
  const after = (day: string) => addDaysToDate(day, 1)
  const values = [first, after(last), after(today), ...months, ...daily.values]
  return { condition, values, isLong: true }
}

export const tasksOfNote = (path: string): TaskPart => ({ condition: 'note_path = ?', values: [path] })

/** Times are kept in UTC, so those of the days beside it come along. */
export const tasksFinishedAround = (day: string): TaskPart => ({
  condition: "status = 'done' AND completed_at >= ? AND completed_at < ?",
  values: [addDaysToDate(day, -1), addDaysToDate(day, 2)],
  isLong: true,
})
