import { expect, test } from 'vitest'
import { DEFAULT_BLOCK_TYPES } from '#core/planner/index.ts'
import { layoutLanes } from './layout-lanes.ts'
import { plannerAllocation, type AllocationItem } from './planner-allocation.ts'
import { createAnchor, ghostOf, rangeFrom, type PlannerDragState } from './planner-drag.ts'
import { plannerDates } from '../state/planner-dates.ts'

const at = (time: string) => Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5))

test('items share the width only while they overlap', () => {
  const ranges = ['09:00-10:00', '09:30-11:00', '10:00-10:30', '11:00-12:00']
  const items = ranges.map((key) => ({ key, start: at(key), end: at(key.slice(6)) }))
  expect(Object.fromEntries(layoutLanes(items))).toEqual({
    '09:00-10:00': { lane: 0, lanes: 2 },
    '09:30-11:00': { lane: 1, lanes: 2 },
    '10:00-10:30': { lane: 0, lanes: 2 },
    '11:00-12:00': { lane: 0, lanes: 1 },
  })
})

test.each<[mode: 'create' | 'move' | 'resize', press: string, pointer: string, range: string]>([
  ['create', '10:07', '09:20', '09:15-10:15'],
  ['create', '10:07', '10:08', '10:00-10:15'],
  ['create', '23:58', '25:00', '23:45-24:00'],
  ['move', '09:10', '10:20', '10:15-11:15'],
  ['move', '09:50', '23:50', '23:00-24:00'],
  ['move', '09:50', '00:10', '00:00-01:00'],
  ['resize', '09:58', '08:00', '09:00-09:15'],
  ['resize', '09:58', '25:00', '09:00-24:00'],
])('%s from %s to %s', (mode, press, pointer, range) => {
  const date = '2027-01-06'
  const item = { start: at('09:00'), end: at('10:00'), offset: at(press) - at('09:00'), look: {} }
  const drag = { mode, date, moved: true, ...(mode === 'create' ? { anchor: createAnchor(at(press)) } : item) }
  const { start, end } = ghostOf(drag as PlannerDragState, {
    date,
    minuteIn: () => at(pointer),
    isVisibleIn: () => true,
  })
  expect({ start, end }).toEqual({ start: at(range), end: at(range.slice(6)) })
})

test('a click late in the evening still makes a block of the usual length', () => {
  expect(rangeFrom(createAnchor(at('23:50')), 30)).toEqual({ start: at('23:30'), end: at('24:00') })
})

test('work hours count once, for the block that lies over a meeting', () => {
  const item = (source: 'event' | 'block', range: string, typeId: string | null = null): AllocationItem => {
    return { date: '2027-01-06', start: at(range), end: at(range.slice(6)), typeId, source }
  }
  const items = [item('block', '10:30-12:00', 'deep-work'), item('event', '10:00-11:00'), item('block', '16:00-19:00')]
  const { segments, ...sums } = plannerAllocation.compute(['2027-01-06'], items, DEFAULT_BLOCK_TYPES, 540, 1020)
  expect(segments.map(({ label, minutes }) => [label, minutes])).toEqual([
    ['Meeting', 30],
    ['Deep work', 90],
    ['Other blocks', 60],
  ])
  expect(sums).toEqual({ capacity: 480, unplanned: 300, overbooked: 0 })
})

test('a Sunday that begins a week without weekends is loaded first, since calendars are asked from one day to another', () => {
  const { loaded } = plannerDates('2026-11-01', true, { weekStart: 'sunday', showWeekends: false })
  expect([loaded[0], loaded.at(-1)]).toEqual(['2026-11-01', '2026-11-06'])
})
