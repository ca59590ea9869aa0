import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { addDaysToDate } from '#shared/paths/index.ts'
import { dueTaskInfos, toTaskInfos, type ActionItem } from '#shared/tasks/index.ts'
import { dueBucketOf, relativeDateLabel, relativeDayLabel } from './task-dates.ts'
import { completedTaskInfos, noteTaskInfos, taskLineKeys, upcomingTaskGroups } from './task-views.ts'

const today = '2025-03-05'
beforeEach(() => void vi.useFakeTimers({ now: new Date(`${today}T12:00:00`) }))
afterEach(() => void vi.useRealTimers())

test('tasks have their places among the days', () => {
  const row = (text: string, more: Partial<ActionItem> = {}) =>
    ({ id: text, text, status: 'open', note_path: '/v/a.md', line_number: 1, ...more }) as ActionItem
  const infos = toTaskInfos(
    [
      row('later 📅 2025-03-09'),
      row('late 🛫 2025-03-06 📅 2025-03-04', { line_number: 2 }),
      row('urgent 🔺 📅 2025-03-09'),
      row('blocked ⛔ x ⏳ 2025-03-05'),
      row('open 🆔 x'),
      row('now 📅 2025-03-05'),
      row('done ✅ 2025-03-05', { status: 'done', line_number: null }),
      row('dropped', { status: 'cancelled', completed_at: '2025-03-01T10:00:00Z' }),
    ],
    { today, globalFilter: '', dailyNoteDate: () => null },
  )
  const titles = (list: { title: string }[]) => list.map(({ title }) => title)
  expect({
    today: titles(dueTaskInfos(infos, today)),
    upcoming: upcomingTaskGroups(infos, today).map(({ date, items }) => [date, ...titles(items)]),
    note: titles(noteTaskInfos(infos, '/v/a.md')).at(-2),
    done: titles(completedTaskInfos(infos)),
    lines: taskLineKeys(infos).has('/v/a.md:1'),
  }).toEqual({
    today: ['now'],
    upcoming: [
      ['2025-03-06', 'late'],
      ['2025-03-09', 'urgent', 'later'],
    ],
    note: 'done',
    done: ['done', 'dropped'],
    lines: true,
  })
})

test.each([
  [-9, '9d overdue', '9d overdue', 'overdue'],
  [-1, '1d overdue', 'yesterday', 'overdue'],
  [0, 'Today', 'today', 'today'],
  [1, 'Tomorrow', 'tomorrow', 'soon'],
  [2, 'Fri', 'fri', 'soon'],
  [3, 'Sat', 'sat', 'later'],
  [7, 'Mar 12', 'Mar 12', 'later'],
  [365, 'Mar 5, 2026', 'Mar 5, 2026', 'later'],
])('%i days from today', (days, label, small, bucket) => {
  const date = addDaysToDate(today, days)
  expect([relativeDateLabel(date), relativeDayLabel(date), dueBucketOf(date)]).toEqual([label, small, bucket])
})
