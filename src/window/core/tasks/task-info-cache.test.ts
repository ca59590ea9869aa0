import { expect, test, vi } from 'vitest'
import { toTaskInfos, type ActionItem } from '#shared/tasks/index.ts'
import { createTaskInfoCache } from './task-info-cache.ts'
import { withTaskChanges, type TaskMap } from './task-map.ts'

const context = { today: '2024-05-15', globalFilter: '', dailyNoteDate: () => null }
const row = (id: string, text: string, status = 'open', line_number = 1) =>
  ({ id, text, status, line_number, note_path: '/v/a.md' }) as ActionItem

test('what is remembered never differs from what the tasks say now', () => {
  const taskInfosOf = createTaskInfoCache()
  const lists = [
    [row('1', 'first 🆔 one ⛔ two'), row('2', 'second 🆔 two ⛔ one')],
    [row('1', 'first 🆔 one ⛔ two'), row('2', 'second 🆔 two')],
    [row('1', 'first 🆔 one'), row('2', 'second ⛔ one 📅 2024-05-15')],
    [row('1', 'first 🆔 one', 'done'), row('2', 'second ⛔ one 📅 2024-05-15')],
    [row('2', 'second ⛔ one 📅 2024-05-16', 'open', 7)],
  ]
  for (const tasks of lists) {
    const infos = taskInfosOf(new Map(tasks.map((task) => [task.id, task])), context)
    expect(infos).toEqual(toTaskInfos(tasks, context))
  }
  const later = { ...context, today: '2024-05-17' }
  expect(taskInfosOf(new Map([['2', lists.at(-1)![0]!]]), later)[0]!.overdue).toBe(true)
})

test('a long list is read in turns, and then follows single changes', async () => {
  const onRead = vi.fn()
  const taskInfosOf = createTaskInfoCache(onRead)
  let tasks: TaskMap = new Map(
    Array.from({ length: 2500 }, (_, id) => [`${id}`, row(`${id}`, id === 7 ? 'waits ⛔ one' : 'plain')]),
  )
  expect(taskInfosOf(tasks, context)).toEqual([])
  await vi.waitFor(() => expect(onRead).toHaveBeenCalled())
  const steps: [string, ActionItem | null][][] = [
    [['new', row('new', 'first 🆔 one')]],
    [
      ['3', null],
      ['2499', row('2499', 'changed')],
    ],
    [
      ['2499', null],
      ['new', null],
      ['3', row('3', 'back')],
    ],
    [['3', null]],
  ]
  for (const changes of steps) {
    tasks = withTaskChanges(tasks, changes)
    const infos = taskInfosOf(tasks, context).toSorted((one, other) => one.task.id.localeCompare(other.task.id))
    expect(infos).toEqual(
      toTaskInfos(
        [...tasks.values()].sort((one, other) => one.id.localeCompare(other.id)),
        context,
      ),
    )
  }
})
