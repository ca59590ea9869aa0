import { expect, test } from 'vitest'
import { toTaskInfos, type ActionItem } from '#shared/tasks/index.ts'
import { bucketTasksByDay } from './task-buckets.ts'

const TODAY = '2024-05-15'
const WEEK = ['2024-05-13', '2024-05-14', TODAY, '2024-05-16']

function buckets(days: string[], ...tasks: [text: string, status?: string][]) {
  const rows = tasks.map(([text, status = 'open'], at) => ({ id: `${at}`, note_path: '/v/a.md', text, status }))
  const infos = toTaskInfos(rows as ActionItem[], { today: TODAY, globalFilter: '', dailyNoteDate: () => null })
  return Object.fromEntries(
    Array.from(bucketTasksByDay(infos, days, TODAY, 30), ([day, { allDay, timed, carried }]) => [
      day.slice(-2),
      [
        allDay.map(({ title }) => title),
        timed.map(({ info, start, end }) => `${info.title} ${start}-${end}`),
        carried.map(({ title }) => title),
      ],
    ]),
  )
}

test('a task stands on its planned day, with or without a time', () => {
  const tasks: Parameters<typeof buckets>[1][] = [
    ['sown ⏳ 2024-05-16', 'done'],
    ['water ⏳ 2024-05-16'],
    ['09:00 call 📅 2024-05-16'],
    ['08:00 - 08:05 post ⏳ 2024-05-16'],
    ['23:50 lock up ⏳ 2024-05-16'],
    ['given up ⏳ 2024-05-16', 'cancelled'],
    ['no day'],
  ]
  expect(buckets(['2024-05-16'], ...tasks)).toEqual({
    16: [['water', 'sown'], ['post 480-495', 'call 540-570', 'lock up 1430-1440'], []],
  })
})

test('what is left from earlier days moves on to today, if today is shown', () => {
  const tasks: Parameters<typeof buckets>[1][] = [
    ['slipped ⏳ 2024-05-13'],
    ['late 📅 2024-05-14'],
    ['finished 📅 2024-05-14', 'done'],
    ['forgotten ⏳ 2024-05-01'],
  ]
  expect(buckets(WEEK, ...tasks)).toMatchObject({
    13: [[], [], []],
    14: [['finished'], [], []],
    15: [[], [], ['late', 'slipped']],
  })
  expect(buckets(WEEK.slice(0, 2), ...tasks)).toMatchObject({
    13: [['slipped'], [], []],
    14: [['late', 'finished'], [], []],
  })
})
