import { expect, test } from 'vitest'
import type { CalendarEvent } from '#shared/channels/index.ts'
import { dateFromToday, todayDateString } from '#shared/paths/index.ts'
import { buildCalendarSnapshot, calendarSnapshotBlock, parseCalendarSnapshot } from './calendar-snapshot.ts'
import { calendarEventsCache } from './events-cache.ts'

const event = {
  title: 'Plan </title> & <b>',
  startAt: '2026-03-02T10:00:00Z',
  endAt: '2026-03-02T11:00:00Z',
  allDay: false,
  attendees: [
    { email: 'ada@example.org', self: true },
    { email: 'bo@example.org', displayName: 'Bo', self: false },
  ],
  location: '',
  conferenceUrl: 'https://meet.example/x',
} as CalendarEvent

test.each<[string, string, string | null]>([
  ['who is in the 3pm call?', todayDateString(), '<title>Plan &lt;/title&gt; &amp; &lt;b&gt;</title>'],
  ['summarise my notes', todayDateString(), null],
  ['my next meeting', dateFromToday(-1), null],
])('"%s" reads the events of %s', (question, date, expected) => {
  const stored = JSON.stringify({ ...buildCalendarSnapshot([event]), date })
  const block = calendarSnapshotBlock(question, parseCalendarSnapshot(stored))
  if (expected === null) expect(block).toBe('')
  else expect(block.split('\n')).toEqual(expect.arrayContaining([expected, '<attendees>Bo</attendees>']))
})

test('stored days go with their account, and when they are far away', () => {
  const today = '2026-03-02'
  const day = (date: string) => ({ date, events: [event] })
  const { store, read, empty, parse } = calendarEventsCache
  const first = store(empty(), 'ada', [day('2025-12-31'), day('2026-01-01')], 5, today)
  const second = store(parse(JSON.stringify(first)), 'ada', [day(today)], 9, today)
  expect(read(second, ['2025-12-31', '2026-01-01', today])).toEqual({
    days: [{ date: '2025-12-31', events: [] }, { date: '2026-01-01', events: [event] }, day(today)],
    fetchedAt: 5,
    complete: false,
  })
  expect(Object.keys(store(second, 'bo', [day('2026-03-03')], 9, today).days)).toEqual(['2026-03-03'])
})
