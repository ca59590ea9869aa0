import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { mapCalendarEvent } from './calendar-event.ts'
import { createDemoCalendar } from './demo-calendar.ts'
import { isEventOnDay, listDaysInRange } from './event-days.ts'

const local = (time: string) => ({ dateTime: new Date(`2026-03-${time}`).toISOString() })
const given = { id: 'e1', start: local('02T10:00'), end: local('02T11:00') }
const moved = { recurringEventId: 'weekly', originalStartTime: { dateTime: '2026-03-01T09:00:00+01:00' } }
const map = (more: object, calendarId = 'primary') =>
  mapCalendarEvent({ ...given, ...more }, calendarId, 'ada@example.org')

test('each date of a series keeps its key when it is moved', () => {
  expect([map({}), map(moved), map(moved, 'team@x')].map((event) => event?.eventKey)).toEqual([
    'e1',
    'weekly-2026-03-01',
    'team@x:weekly-2026-03-01',
  ])
})

test.each<[string, object, string[] | null]>([
  ['over midnight', { start: local('02T23:30'), end: local('03T00:30') }, ['02', '03']],
  ['that ends at midnight', { start: local('02T23:30'), end: local('03T00:00') }, ['02']],
  ['of a whole day', { start: { date: '2026-03-02' }, end: { date: '2026-03-03' } }, []],
  ['that was declined', { attendees: [{ self: true, responseStatus: 'declined' }] }, []],
  ['that was cancelled', { status: 'cancelled' }, null],
  ['without an end', { end: undefined }, null],
])('an event %s stands under its days', (_which, more, days) => {
  const event = map(more)
  const found = event && listDaysInRange('2026-03-01', '2026-03-04').filter((day) => isEventOnDay(event, day))
  expect(found?.map((day) => day.slice(-2)) ?? null).toEqual(days)
})

test('the calendar of a demonstration is read again when its file changes', () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const file = join(tempFolder(), 'demo.json')
  const { demoCalendarStatus, demoCalendarEventsForDay } = createDemoCalendar(() => file)
  expect(demoCalendarStatus()).toBeNull()
  const event = { eventKey: 'd', title: 'Demo', startAt: given.start.dateTime, endAt: given.end.dateTime }
  const write = (events: object[], second: number) => {
    writeFileSync(file, JSON.stringify({ accountEmail: 'demo@example.org', lastSyncAt: 5, events }))
    utimesSync(file, second, second)
  }
  write([{ ...event, notePath: '$VAULT/Demo.md', attendees: [{ displayName: 'Bo' }, 7] }, { title: 'No key' }], 1)
  expect(demoCalendarStatus()).toEqual({ connected: true, accountEmail: 'demo@example.org', lastSyncAt: 5 })
  expect(demoCalendarEventsForDay('2026-03-02', '/vault')).toEqual([
    {
      event: expect.objectContaining({
        googleEventId: 'd',
        calendarId: 'demo-calendar',
        attendees: [{ email: '', displayName: 'Bo', self: false }],
      }),
      notePath: '/vault/Demo.md',
    },
  ])
  write([], 2)
  expect([demoCalendarStatus()?.connected, demoCalendarEventsForDay('2026-03-02', '/vault')]).toEqual([true, []])
})
