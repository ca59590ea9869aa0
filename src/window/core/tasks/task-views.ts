import {
  compareTaskInfos,
  isDueByDate,
  isOpenTaskType,
  type TaskInfo,
  type TaskInfoContext,
} from '#shared/tasks/index.ts'

/** Where the tasks of a note stand among those of all notes. */
export interface NotePlace {
  /** True if the note was changed lately or one of its tasks has a date. */
  recent: boolean
  modified: number
}

/** What the views need to know besides the tasks. */
export interface TaskViewContext extends TaskInfoContext {
  /** Returns when a note was changed, in milliseconds. Null if the vault has no such note. */
  noteModified(notePath: string): number | null
  /** Keeps the places that notes first had in a list. */
  notePlaces?: Map<string, NotePlace>
}

/** Returns the day on which a task is due or planned, but never a day before its start date. */
function upcomingDateOf({ date, fields: { start } }: TaskInfo, today: string): string | null {
  if (!start || start <= today) return date
  return date && date > start ? date : start
}

export type TaskCounts = Record<'today' | 'upcoming' | 'all', number>

export function countTasks(infos: readonly TaskInfo[], today: string): TaskCounts {
  const counts = { today: 0, upcoming: 0, all: 0 }
  for (const info of infos) {
    if (!isOpenTaskType(info)) continue
    counts.all++
    if (isDueByDate(info, today)) counts.today++
    else if ((upcomingDateOf(info, today) ?? '') > today) counts.upcoming++
  }
  return counts
}

export interface TaskDay {
  date: string
  items: TaskInfo[]
}

export function upcomingTaskGroups(infos: readonly TaskInfo[], today: string): TaskDay[] {
  const days = new Map<string, TaskInfo[]>()
  for (const info of infos) {
    const date = isOpenTaskType(info) && !isDueByDate(info, today) ? upcomingDateOf(info, today) : null
    if (!date || date <= today) continue
    const items = days.get(date)
    if (items) items.push(info)
    else days.set(date, [info])
  }
  return Array.from(days, ([date, items]) => ({ date, items: items.sort(compareTaskInfos) })).sort((one, other) =>
    one.date < other.date ? -1 : 1,
  )
}

/** Puts open tasks before finished ones, each in the order of the note. */
export function noteTaskInfos(infos: readonly TaskInfo[], notePath: string): TaskInfo[] {
  const isFinished = (info: TaskInfo) => Number(!isOpenTaskType(info))
  const lineOf = ({ task }: TaskInfo) => task.line_number ?? 0
  return infos
    .filter(({ task }) => task.note_path === notePath)
    .sort((one, other) => isFinished(one) - isFinished(other) || lineOf(one) - lineOf(other))
}

/** The latest first. */
export function completedTaskInfos(infos: readonly TaskInfo[], limit = 100): TaskInfo[] {
  const finished = infos
    .filter(({ type }) => type === 'DONE' || type === 'CANCELLED')
    .map((info) => ({ info, key: info.fields.done ?? info.fields.cancelled ?? info.task.completed_at ?? '' }))
  finished.sort((one, other) => Number(one.key < other.key) - Number(one.key > other.key))
  return finished.slice(0, limit).map(({ info }) => info)
}

/** Returns a key for one line of a note. Lines are counted from 0. */
export const taskLineKey = (path: string, lineIndex: number): string => `${path.replaceAll('\\', '/')}:${lineIndex}`

export const taskLineKeys = (infos: readonly TaskInfo[]): Set<string> =>
  new Set(infos.map(({ task }) => taskLineKey(task.note_path, (task.line_number ?? 0) - 1)))
