import { expect, test } from 'vitest'
import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { loggedMoods, monthGrid, moodFigures } from './mood-figures.ts'

const entry = (date: string, mood?: number, ...moodTags: string[]) => ({ date, mood, moodTags }) as DailyNoteEntry

test('figures of the logged moods', () => {
  const moods = loggedMoods([
    entry('2026-01-27', 4, 'calm', 'busy'),
    entry('2026-01-26', 3, 'busy', 'calm', 'tired'),
    entry('2026-01-25'),
    entry('2026-01-24', 9),
  ])
  expect(moods.map(({ moodLabel }) => moodLabel)).toEqual(['Good', 'Okay', 'Unknown'])
  const topTags = [
    ['calm', 2],
    ['busy', 2],
    ['tired', 1],
  ]
  expect(moodFigures(moods, '2026-01-28')).toEqual({ average: 16 / 3, streak: 2, topTags })
  expect(moodFigures(moods, '2026-01-29').streak).toBe(0)
})

test.each([
  ['2026-02-01', 28, '2026-02-01', '2026-02-28'],
  ['2026-01-01', 35, '2025-12-28', '2026-01-31'],
])('the weeks of %s', (month, count, first, last) => {
  const days = monthGrid(month)
  expect([days.length, days[0], days.at(-1)]).toEqual([count, first, last])
})
