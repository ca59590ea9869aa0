import type { MouseEvent } from 'react'
import type { TaskInfo } from '#core/tasks/index.ts'
import { useHeldRows } from '#core/ui/index.ts'
import { isFinishedStatus, taskStatusKey } from '../pickers/task-choices.ts'

interface HeldTasks<Rows> {
  list: string
  rows: Rows
  /** As they look since they were ticked or reopened, by id. */
  ticked: ReadonlyMap<string, TaskInfo>
}

export interface StillTasks<Rows> {
  rows: Rows
  shown(info: TaskInfo): TaskInfo
  /** Returns false if the task must not be changed now. */
  tick(info: TaskInfo, click: MouseEvent): boolean
}

/** Keeps tasks in their places while one after the other is ticked. `list` names what the rows show. */
export function useStillTasks<Rows>(rows: Rows, list: string): StillTasks<Rows> {
  const [held, hold] = useHeldRows<HeldTasks<Rows>>()
  const still = held?.list === list ? held : { list, rows, ticked: new Map<string, TaskInfo>() }
  return {
    rows: still.rows,
    shown: (info) => still.ticked.get(info.task.id) ?? info,
    tick(info, click) {
      const { id } = info.task
      // By now, the id of a repeating task is that of its next occurrence. A key that is pressed again is meant for the
      // next row.
      const isDone = still.ticked.has(id) && Boolean(info.fields.recurrence || !click.detail)
      const type = isFinishedStatus(taskStatusKey(info)) ? 'TODO' : 'DONE'
      hold(isDone ? still : { ...still, ticked: new Map(still.ticked).set(id, { ...info, type }) }, click)
      return !isDone
    },
  }
}
