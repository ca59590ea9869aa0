import type { MouseEvent } from 'react'
import type { TaskInfo } from '#core/tasks/index.ts'
import { useHeldRows } from '#core/ui/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { isFinishedStatus, taskStatusKey } from '../pickers/task-choices.ts'

interface HeldTasks<Rows> {
  list: string
  rows: Rows
  /** As they look since they were changed, by id. */
  changed: ReadonlyMap<string, TaskInfo>
  ticked: ReadonlySet<string>
}

export interface StillTasks<Rows> {
  rows: Rows
  shown(info: TaskInfo): TaskInfo
  /** Returns false if the task must not be changed now. */
  tick(info: TaskInfo, click: MouseEvent): boolean
  moveToToday(info: TaskInfo, click: MouseEvent): void
}

/** Keeps tasks in their places while one after the other is changed. `list` names what the rows show. */
export function useStillTasks<Rows>(rows: Rows, list: string): StillTasks<Rows> {
  const [held, hold] = useHeldRows<HeldTasks<Rows>>()
  const still: HeldTasks<Rows> = held?.list === list ? held : { list, rows, changed: new Map(), ticked: new Set() }
  const withChanged = (info: TaskInfo) => ({ ...still, changed: new Map(still.changed).set(info.task.id, info) })
  return {
    rows: still.rows,
    shown: (info) => still.changed.get(info.task.id) ?? info,
    tick(info, click) {
      const { id } = info.task
      // By now, the id of a repeating task is that of its next occurrence. A key that is pressed again is meant for the
      // next row.
      const isDone = still.ticked.has(id) && Boolean(info.fields.recurrence || !click.detail)
      const type = isFinishedStatus(taskStatusKey(info)) ? 'TODO' : 'DONE'
      hold(isDone ? still : { ...withChanged({ ...info, type }), ticked: new Set(still.ticked).add(id) }, click)
      return !isDone
    },
    moveToToday(info, click) {
      const today = todayDateString()
      const { due } = info.fields
      const fields = { ...info.fields, ...(due && due < today ? { due: today } : { scheduled: today }) }
      hold(withChanged({ ...info, fields, overdue: false, slipped: false }), click)
    },
  }
}
