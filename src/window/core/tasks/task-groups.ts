import { foldSearchText } from '#shared/search/index.ts'
import { dateFormat } from '../language/index.ts'
import { dueTaskInfos, isOpenTaskType, type TaskInfo } from '#shared/tasks/index.ts'
import { DAY_MS, daysBetween, parseLocalDate, pathBaseName } from '#shared/paths/index.ts'
import {
  completedTaskInfos,
  noteTaskInfos,
  upcomingTaskGroups,
  type NotePlace,
  type TaskViewContext,
} from './task-views.ts'

const longWeekday = dateFormat({ weekday: 'long' })
const shortDay = dateFormat({ weekday: 'short', month: 'short', day: 'numeric' })
const dayOfYear = dateFormat({ weekday: 'short', month: 'short', day: 'numeric', year: 'numeric' })

interface TaskNoteGroup extends NotePlace {
  notePath: string
  items: TaskInfo[]
}

interface GroupOptions extends Pick<TaskViewContext, 'noteModified' | 'notePlaces'> {
  recentDays?: number
}

/** Open tasks by their notes: those in use first, the latest at the top. */
function groupTasksByNote(
  infos: readonly TaskInfo[],
  { noteModified, notePlaces, recentDays = 14 }: GroupOptions,
  now = Date.now(),
): TaskNoteGroup[] {
  const notes = new Map<string, TaskInfo[]>()
  for (const info of infos) {
    if (!isOpenTaskType(info)) continue
    const items = notes.get(info.task.note_path)
    if (items) items.push(info)
    else notes.set(info.task.note_path, [info])
  }
  function placeOf(notePath: string, items: readonly TaskInfo[]): NotePlace {
    const modified = noteModified(notePath) ?? 0
    const recent = modified >= now - recentDays * DAY_MS || items.some(({ date, lapsed }) => date !== null && !lapsed)
    return { recent, modified }
  }
  const groups = Array.from(notes, ([notePath, items]) => {
    const place = notePlaces?.get(notePath) ?? placeOf(notePath, items)
    // The list may know a new task before its note.
    if (place.modified) notePlaces?.set(notePath, place)
    items.sort((one, other) => (one.task.line_number ?? 0) - (other.task.line_number ?? 0))
    return { notePath, items, ...place }
  })
  return groups.sort((one, other) => Number(other.recent) - Number(one.recent) || other.modified - one.modified)
}

export type TaskView = 'today' | 'upcoming' | 'note' | 'all' | 'done'

export interface TaskSection {
  key: string
  /** Without a label, the tasks have no heading. */
  label: string | null
  items: TaskInfo[]
  /** The section holds the tasks of one note. */
  notePath?: string
  collapsible?: boolean
}

export const noteTitleFromPath = (path: string): string =>
  pathBaseName(path.replaceAll('\\', '/')).replace(/\.md$/i, '')

function todaySections(infos: readonly TaskInfo[], today: string): TaskSection[] {
  const due = dueTaskInfos(infos, today)
  const overdue = due.filter((info) => info.overdue)
  const earlier = due.filter((info) => !info.overdue && info.slipped)
  const rest = due.filter((info) => !info.overdue && !info.slipped)
  return [
    { key: 'overdue', label: 'Overdue', items: overdue },
    { key: 'earlier', label: 'From earlier', items: earlier },
    { key: 'today', label: overdue.length || earlier.length ? 'Today' : null, items: rest },
  ]
}

function dayLabel(date: string, today: string): string {
  const days = daysBetween(today, date)
  if (days === 1) return 'Tomorrow'
  const isThisYear = date.slice(0, 4) === today.slice(0, 4)
  return (days < 7 ? longWeekday : isThisYear ? shortDay : dayOfYear)(parseLocalDate(date))
}

function noteSections(infos: readonly TaskInfo[], notePath: string): TaskSection[] {
  const items = noteTaskInfos(infos, notePath)
  return [
    { key: 'open', label: null, items: items.filter(isOpenTaskType) },
    { key: 'finished', label: 'Done', items: items.filter((info) => !isOpenTaskType(info)), collapsible: true },
  ]
}

function allSections(infos: readonly TaskInfo[], context: TaskViewContext): TaskSection[] {
  const groups = groupTasksByNote(infos, context)
  const older = groups.filter(({ recent }) => !recent)
  const recent = groups.filter((group) => group.recent)
  return [
    ...recent.map(({ notePath, items }) => ({
      key: notePath,
      notePath,
      label: noteTitleFromPath(notePath),
      items,
      collapsible: true,
    })),
    {
      key: 'older',
      label: `Older notes (${older.length})`,
      items: older.flatMap(({ items }) => items),
      collapsible: true,
    },
  ]
}

function sectionsOf(view: TaskView, infos: readonly TaskInfo[], context: TaskViewContext, notePath: string | null) {
  switch (view) {
    case 'today':
      return todaySections(infos, context.today)
    case 'upcoming':
      return upcomingTaskGroups(infos, context.today).map(({ date, items }) => ({
        key: date,
        label: dayLabel(date, context.today),
        items,
      }))
    case 'note':
      return notePath ? noteSections(infos, notePath) : []
    case 'all':
      return allSections(infos, context)
    case 'done':
      return [{ key: 'done', label: null, items: completedTaskInfos(infos) }]
  }
}

/** Looks at the texts of tasks and at the names of their notes. */
export function searchTasks(infos: readonly TaskInfo[], search: string): readonly TaskInfo[] {
  const wanted = foldSearchText(search.trim())
  if (!wanted) return infos
  return infos.filter(({ title, task }) =>
    foldSearchText(`${title}\n${noteTitleFromPath(task.note_path)}`).includes(wanted),
  )
}

/** The tasks of a view under their headings. */
export function taskSections(
  view: TaskView,
  infos: readonly TaskInfo[],
  context: TaskViewContext,
  notePath: string | null = null,
): TaskSection[] {
  return sectionsOf(view, infos, context, notePath).filter(({ items }) => items.length > 0)
}
