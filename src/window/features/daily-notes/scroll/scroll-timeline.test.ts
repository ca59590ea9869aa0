import { expect, test } from 'vitest'
import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { addDaysToDate } from '#shared/paths/index.ts'
import { buildScrollTimeline, scrollDayLabel, scrollWindowAround } from './scroll-timeline.ts'

const entry = (date: string) => ({ date, path: `/v/${date}.md`, dateLabel: 'Monday, March 3, 2025' }) as DailyNoteEntry

test('missing days are told, also where the clocks change', () => {
  const labels = (...dates: string[]) =>
    buildScrollTimeline(dates.map(entry)).map((item) => (item.type === 'gap' ? item.label : item.entry.date.slice(8)))
  expect(labels('2025-03-03', '2025-03-04', '2025-03-06', '2025-03-09', '2025-03-10')).toEqual([
    '03',
    '04',
    '1 day without an entry - Mar 5',
    '06',
    '2 days without an entry - Mar 7 to Mar 8',
    '09',
    '10',
  ])
  expect(labels('2025-03-29', '2025-03-31')[1]).toBe('1 day without an entry - Mar 30')
})

test('the first days stand around the open one, or the newest', () => {
  const entries = Array.from({ length: 30 }, (_, day) => entry(addDaysToDate('2025-03-01', day)))
  const around = (path: string) => scrollWindowAround(entries, path)
  expect([around('/v/2025-03-30.md'), around('/v/2025-03-10.md'), around('/v/Plan.md')]).toEqual([
    { start: 21, end: 30 },
    { start: 1, end: 14 },
    { start: 21, end: 30 },
  ])
  expect(scrollWindowAround([], '')).toEqual({ start: 0, end: 0 })
})

test('a day is named as one speaks of it', () => {
  const label = (today: string) => scrollDayLabel(entry('2025-03-30'), today)
  expect(['2025-03-30', '2025-03-31', '2025-04-01'].map(label)).toEqual(['Today', 'Yesterday', 'Monday'])
})
