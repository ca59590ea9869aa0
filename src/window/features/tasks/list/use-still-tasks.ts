import type { MouseEvent } from 'react'
import { applyTaskPatch, type TaskInfo } from '#core/tasks/index.ts'
import { useHeldRows } from '#core/ui/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { isFinishedStatus, taskStatusKey } from '../pickers/task-choices.ts'

interface HeldTasks<Rows> {
  list: string
  rows: Rows
  /** What the rows show since they were changed, by the tasks' ids, and how high they were before. */
  changed: ReadonlyMap<string, { info: TaskInfo; height: number | undefined }>
  ticked: ReadonlySet<string>
}

export interface StillTasks<Rows> {
  rows: Rows
  shown(info: TaskInfo): TaskInfo
  /** For rows whose height depends on their words and buttons; undefined for rows that were not changed. */
  heightOf(info: TaskInfo): number | undefined
  /** Returns false if the task must not be changed now. */
  tick(info: TaskInfo, click: MouseEvent): boolean
  moveToToday(info: TaskInfo, click: MouseEvent): void
  /** For a click among the rows that changes no task, such as one that selects it. Their menus stand elsewhere. */
  stay(click: MouseEvent): void
}

/** Keeps tasks in their places while one after the other is changed. `name` tells what the rows show. */
export function useStillTasks<Rows>(rows: Rows, name: string): StillTasks<Rows> {
  // Who comes back to the window on the next day wants to see what is due then.
  const list = `${name}\n${todayDateString()}`
  const [held, hold] = useHeldRows<HeldTasks<Rows>>()
  const still: HeldTasks<Rows> = held?.list === list ? held : { list, rows, changed: new Map(), ticked: new Set() }
  function withChanged(info: TaskInfo, { currentTarget }: MouseEvent) {
    const height = currentTarget.closest('li')?.offsetHeight
    return { ...still, changed: new Map(still.changed).set(info.task.id, { info, height }) }
  }
  return {
    rows: still.rows,
    shown: (info) => still.changed.get(info.task.id)?.info ?? info,
    heightOf: (info) => still.changed.get(info.task.id)?.height,
    tick(info, click) {
      const { id } = info.task
      // A key that is pressed again is meant for the next row. Some tasks are deleted when they are finished.
      const isDone = still.ticked.has(id) && (info.fields.onCompletion === 'delete' || !click.detail)
      if (isDone) {
        hold(still, click)
        return false
      }
      const [type, status] = isFinishedStatus(taskStatusKey(info))
        ? (['TODO', 'open'] as const)
        : (['DONE', 'done'] as const)
      const task = applyTaskPatch(info.task, { status })!
      hold({ ...withChanged({ ...info, type, task }, click), ticked: new Set(still.ticked).add(id) }, click)
      return true
    },
    moveToToday(info, click) {
      const today = todayDateString()
      const { due } = info.fields
      const isLate = due !== null && due < today
      const fields = { ...info.fields, ...(isLate ? { due: today } : { scheduled: today }) }
      const task = applyTaskPatch(info.task, isLate ? { due_date: today } : { scheduled: today })!
      hold(withChanged({ ...info, task, fields, overdue: false, slipped: false }, click), click)
    },
    stay: (click) => held && click.currentTarget.contains(click.target as Node) && hold(held, click),
  }
}
