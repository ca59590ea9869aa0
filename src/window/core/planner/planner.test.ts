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

test('times as the planner shows them', () => {
  const times = { 0: '12am', 540: '9am', 570: '9:30am', 720: '12pm', 810: '1:30pm', 1439: '11:59pm', 1440: '12am' }
  expect(Object.fromEntries(Object.keys(times).map((time) => [time, formatPlannerTime(Number(time), '12h')]))).toEqual(
    times,
  )
  expect([545, 1440].map((time) => formatPlannerTime(time, '24h'))).toEqual(['09:05', '24:00'])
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
