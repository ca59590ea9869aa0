import { expect, test } from 'vitest'
import { toTaskInfos, type ActionItem } from '#shared/tasks/index.ts'
import { createTaskInfoCache } from './task-info-cache.ts'

test('what is remembered never differs from what the tasks say now', () => {
  const context = { today: '2024-05-15', globalFilter: '', dailyNoteDate: () => null }
  const taskInfosOf = createTaskInfoCache()
  const row = (id: string, text: string, status = 'open', line_number = 1) =>
    ({ id, text, status, line_number, note_path: '/v/a.md' }) as ActionItem
  const lists = [
    [row('1', 'first 🆔 one'), row('2', 'second ⛔ one 📅 2024-05-15')],
    [row('1', 'first 🆔 one', 'done'), row('2', 'second ⛔ one 📅 2024-05-15')],
    [row('2', 'second ⛔ one 📅 2024-05-16', 'open', 7)],
  ]
  for (const tasks of lists) {
    const infos = taskInfosOf(new Map(tasks.map((task) => [task.id, task])), context)
    expect(infos).toEqual(toTaskInfos(tasks, context))
  }
  const later = { ...context, today: '2024-05-17' }
  expect(taskInfosOf(new Map([['2', lists[2]![0]!]]), later)[0]!.overdue).toBe(true)
})
