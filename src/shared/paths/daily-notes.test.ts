import { expect, test } from 'vitest'
import { dailyNoteDateResolver, formatDailyNoteName, parseDailyNoteName } from './daily-notes.ts'
import { addDaysToDate, localDateKey } from './date-keys.ts'

test.each([
  ['YYYY-MM-DD', '2026-01-07'],
  ['YYYY-MM-DD ddd', '2026-01-07 Wed'],
  ['DD-MM-YYYY', '07-01-2026'],
  ['MM-DD-YYYY', '01-07-2026'],
  ['YYYYMMDD', '20260107'],
])('%s writes and reads %s', (format, name) => {
  const day = new Date(2026, 0, 7)
  expect(formatDailyNoteName(day, format)).toBe(name)
  expect(parseDailyNoteName(`${name}.md`, format)).toEqual(day)
})

test.each([
  ['2026-02-30.md', 'YYYY-MM-DD', null],
  ['2026-1-5.MD', 'YYYY-MM-DD', '2026-01-05'],
  ['2026-01-27 Mon.md', 'YYYY-MM-DD', '2026-01-27'],
  ['27-01-2026.md', 'YYYY-MM-DD', null],
  ['20260127-notes.md', 'YYYYMMDD', '2026-01-27'],
  ['0099-01-01.md', 'YYYY-MM-DD', null],
  ['2026-01.md', 'YYYY-MM-DD', null],
  ['Plan.md', 'DD-MM-YYYY', null],
])('%s as %s is %s', (name, format, key) => {
  const date = parseDailyNoteName(name, format)
  expect(date && localDateKey(date)).toBe(key)
})

test('only files right inside the folder are daily notes', () => {
  const dateOf = dailyNoteDateResolver('C:\\vault', '/Daily/', 'YYYY-MM-DD')
  const paths = [
    'C:\\vault\\Daily\\2026-01-27.md',
    'C:/vault/Daily/old/2026-01-27.md',
    'C:/vault/Daily/2026-01-27.MD',
    'C:/vault/Daily/2026-01-27 (sync conflict 2).md',
  ]
  expect(paths.map(dateOf)).toEqual(['2026-01-27', null, null, null])
  expect(dailyNoteDateResolver('/v/', '', '')('/v/Daily Notes - Yorv/2026-01-27.md')).toBe('2026-01-27')
})

test('days are counted on the calendar', () => {
  expect([addDaysToDate('2024-03-30', 1), addDaysToDate('2024-12-31', 1), addDaysToDate('2024-03-01', -1)]).toEqual([
    '2024-03-31',
    '2025-01-01',
    '2024-02-29',
  ])
})
