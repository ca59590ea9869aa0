import { isDueByDate, isOpenTaskType, plannedDateOf, type TaskInfo } from '#shared/tasks/index.ts'
import { END_OF_DAY } from '#shared/markdown/index.ts'

export interface TimedTask {
  info: TaskInfo
  /** Minutes of the day. */
  start: number
  end: number
}

/** The tasks of one day of the planner. */
export interface DayTaskBucket {
  allDay: TaskInfo[]
  timed: TimedTask[]
  /** Open tasks of earlier days. Only today has them. */
  carried: TaskInfo[]
}

const SHORTEST = 15

function timedTask(info: TaskInfo, { start, end }: NonNullable<TaskInfo['time']>, length: number): TimedTask {
  return { info, start, end: Math.min(END_OF_DAY, Math.max(start + SHORTEST, end ?? start + length)) }
}

const compareText = (one: string, other: string) => Number(one > other) - Number(one < other)
const overdueFirst = (one: TaskInfo, other: TaskInfo) => Number(other.overdue) - Number(one.overdue)

/** Sorts tasks into the given days. If today is one of them, it also gets the open tasks of earlier days. */
export function bucketTasksByDay(
  infos: readonly TaskInfo[],
  days: readonly string[],
  today: string,
  defaultDuration: number,
): Map<string, DayTaskBucket> {
  const buckets = new Map(days.map((day): [string, DayTaskBucket] => [day, { allDay: [], timed: [], carried: [] }]))
  const carried = buckets.get(today)?.carried
  for (const info of infos) {
    const date = plannedDateOf(info)
    if (date === null || info.type === 'NON_TASK' || info.type === 'CANCELLED') continue
    if (carried && date < today && isDueByDate(info, today)) {
      carried.push(info)
      continue
    }
    const bucket = buckets.get(date)
    if (info.time) bucket?.timed.push(timedTask(info, info.time, defaultDuration))
    else bucket?.allDay.push(info)
  }
  const finishedLast = (one: TaskInfo, other: TaskInfo) => Number(isOpenTaskType(other)) - Number(isOpenTaskType(one))
  for (const bucket of buckets.values()) {
    bucket.allDay.sort((one, other) => finishedLast(one, other) || overdueFirst(one, other))
    bucket.timed.sort((one, other) => one.start - other.start)
  }
  carried?.sort(
    (one, other) => overdueFirst(one, other) || compareText(plannedDateOf(one) ?? '', plannedDateOf(other) ?? ''),
  )
  return buckets
}
