import { expect, test } from 'vitest'
import { DEFAULT_BLOCK_TYPES, timeBlockGrammar } from '#core/planner/index.ts'
import { buildDayTimeline } from './build-day-timeline.ts'

test('what is left of a day comes in its order, and an event with a block once', () => {
  const blocks = timeBlockGrammar.parse(
    '- 08:00-09:00 Over\n- 09:30-10:30 Site walk #meeting @gcal:walk\n- 09:00-10:00 Sort #shelf\n',
  )
  const event = (key: string, start: number, end: number) => ({ key, start, end, title: key, conferenceUrl: '' })
  const timeline = buildDayTimeline({
    blocks,
    occurrences: [{ seriesId: 's', date: '2027-01-06', start: 600, end: 660, title: 'Row', tag: null }],
    tasks: [{ id: 't', start: 600, end: 630, title: 'Call', done: true }],
    events: [event('walk', 570, 630), event('club', 600, 660)],
    types: DEFAULT_BLOCK_TYPES,
    now: 540,
  })
  expect(timeline.map(({ key, title, color, now }) => [key, title, color, now])).toEqual([
    ['b:2:540', 'Sort #shelf', null, true],
    ['b:1:570', 'Site walk', '#3b82f6', false],
    ['t:t', 'Call', null, false],
    ['o:s', 'Row', null, false],
    ['e:club', 'club', null, false],
  ])
})
