import { addDaysToDate, localDateKey, parseLocalDate } from '#shared/paths/index.ts'
import { isOpenTaskType, type TaskInfo } from '#shared/tasks'

export interface PlannedReminder {
  kind: 'timed'
  /** The same task, day and time are announced once. */
  key: string
  at: Date
  taskId: string
  title: string
  /** Minute of the day. */
  start: number
}

function atMinute(dateKey: string, minute: number): Date {
  const date = parseLocalDate(dateKey)
  date.setMinutes(minute)
  return date
}

/** The reminders of tasks with a time of day that fall after the moment, in order. */
export function planTaskReminders(
  tasks: readonly TaskInfo[],
  from: Date,
  { leadMinutes, days }: { leadMinutes: number; days: number },
): PlannedReminder[] {
  const first = localDateKey(from)
  const last = addDaysToDate(first, days - 1)
  const reminders: PlannedReminder[] = []
  for (const info of tasks) {
    if (!isOpenTaskType(info) || info.blocked || !info.time) continue
    const date = info.scheduled ?? info.fields.due
    if (!date || date < first || date > last || (info.fields.start && info.fields.start > date)) continue
    const { start } = info.time
    const at = atMinute(date, start - leadMinutes)
    if (at <= from) continue
    reminders.push({
      kind: 'timed',
      key: `t:${info.task.id}:${date}:${start}`,
      at,
      taskId: info.task.id,
      title: info.title,
      start,
    })
  }
  return reminders.sort((one, other) => one.at.getTime() - other.at.getTime())
}
