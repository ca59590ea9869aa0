import { expect, test, vi } from 'vitest'
import {
  DEFAULT_BLOCK_TYPES,
  formatPlannerTime,
  newBlockType,
  parseBlockTypes,
  resolveBlockType,
  weekDates,
  weekStartDate,
} from './index.ts'
import { minutesIntoDay } from './planner-dates.ts'
import { readTime } from './planner-times.ts'

test('times as the planner shows them', () => {
  const times = { 0: '12am', 540: '9am', 570: '9:30am', 720: '12pm', 810: '1:30pm', 1439: '11:59pm', 1440: '12am' }
  expect(Object.fromEntries(Object.keys(times).map((time) => [time, formatPlannerTime(Number(time), '12h')]))).toEqual(
    times,
  )
  expect([545, 1440].map((time) => formatPlannerTime(time, '24h'))).toEqual(['09:05', '24:00'])
})

test.each([
  // On a clock with 24 hours, and where the text says it, the neighbours change nothing.
  [
    {
      '9': 540,
      '930': 570,
      '9.30': 570,
      '15': 900,
      '0:15': 15,
      '24:00': 1440,
      '9:30pm': 1290,
      '9:30 p.m.': 1290,
      '14h30': 870,
      '14 h': 840,
      '12a': 0,
      '１４：００': 840,
    },
    '24h',
    800,
  ],
  [{ '03:00': 180, '0900': 540, '15': 900, '3am': 180, '12 PM': 720, '13pm': null, '9:60': null, x: null }, '12h', 800],
  // The old time was a quarter to two in the afternoon.
  [{ '3': 900, '3:30': 930, '9': 540, '12': 720, '130': 810 }, '12h', 825],
  [{ '3': 900, '9': 540 }, '12h', 540],
  [{ '11': 1380, '1': 780 }, '12h', 1200],
  // There was none.
  [{ '3': 900, '9': 540, '12': 720 }, '12h', null],
] as const)('%j is read on a clock of %s, where %s stood', (times, format, old) => {
  const read = Object.keys(times).map((text) => [text, readTime(text, format, { old })])
  expect(Object.fromEntries(read)).toEqual(times)
})

test('an end is read as the first time after the start', () => {
  const ends = [
    ['4', 900, 960],
    ['3', 900, 180],
    ['12', 600, 720],
    ['12', 900, 1440],
    ['12am', 900, 1440],
    ['4:15', 975, 255],
    ['9', null, 540],
  ] as const
  expect(ends.map(([text, start]) => [text, start, readTime(text, '12h', { old: 0, start })])).toEqual(ends)
  expect(readTime('0:00', '24h', { start: 900 })).toBe(1440)
})

test('weeks begin on the day that the user wants', () => {
  // A Sunday.
  expect([weekStartDate('2025-03-09', 'monday'), weekStartDate('2025-03-09', 'sunday')]).toEqual([
    '2025-03-03',
    '2025-03-09',
  ])
  expect(weekDates('2025-03-30', false)).toEqual(['2025-03-31', '2025-04-01', '2025-04-02', '2025-04-03', '2025-04-04'])
})

test('block types come from the setting, as far as it holds any', () => {
  expect(['', 'no list', '{}'].map(parseBlockTypes)).toEqual(Array(3).fill(DEFAULT_BLOCK_TYPES))
  const stored = [
    { id: 'gym', name: ' Gym ', color: 'blue' },
    { id: 'gym', name: 'Twice', color: '#000000' },
    { id: 'Deep Work', name: 'Bad id', color: '#000000' },
    { id: 'nameless', name: ' ', color: '#000000' },
    null,
  ]
  expect(parseBlockTypes(JSON.stringify(stored))).toEqual([{ id: 'gym', name: 'Gym', color: '#3b82f6' }])
  expect(parseBlockTypes('[]')).toEqual([])

  const focus = newBlockType('Focus time', DEFAULT_BLOCK_TYPES)
  expect(focus).toEqual({ id: 'focus-time', name: 'Focus time', color: '#ef4444' })
  expect(newBlockType(' focus TIME!', [...DEFAULT_BLOCK_TYPES, focus])).toMatchObject({
    id: 'focus-time-2',
    color: '#f97316',
  })
  expect(newBlockType('会议', [])).toMatchObject({ id: 'type', name: '会议' })
  expect(resolveBlockType('Call', 'Meeting', DEFAULT_BLOCK_TYPES)).toEqual({
    type: DEFAULT_BLOCK_TYPES[0],
    title: 'Call',
  })
  expect(resolveBlockType('Call', 'q1', DEFAULT_BLOCK_TYPES)).toEqual({ type: null, title: 'Call #q1' })
})

test('times of events are those of the clock, also when it has been changed that night', () => {
  vi.stubEnv('TZ', 'America/New_York')
  const times = [
    ['2026-03-08T14:00Z', '2026-03-08'],
    ['2026-11-01T14:30Z', '2026-11-01'],
    ['2026-11-02T06:00Z', '2026-11-01'],
    ['2026-03-08T03:00Z', '2026-03-08'],
  ] as const
  expect(times.map(([time, date]) => minutesIntoDay(time, date))).toEqual([600, 570, 1500, -120])
  vi.unstubAllEnvs()
})
