import { expect, test } from 'vitest'
import type { z } from 'zod'
import * as schemas from './input-schemas.ts'

const range = (start: string, end: string) => ({ start, end, source: 'cache' })

test.each<[boolean, string, z.ZodType, unknown]>([
  [true, '42 days', schemas.calendarRangeSchema, range('2024-01-01', '2024-02-12')],
  [false, '43 days', schemas.calendarRangeSchema, range('2024-01-01', '2024-02-13')],
  [false, 'an end before the start', schemas.calendarRangeSchema, range('2024-01-02', '2024-01-01')],
  [false, 'a day that does not exist', schemas.calendarRangeSchema, range('2024-01-01', '2024-01-99')],
])('%s: %s', (accepted, _what, schema, value) => {
  expect(schema.safeParse(value).success).toBe(accepted)
})

test('unknown fields of a calendar event are kept', () => {
  const event = { eventKey: 'k', title: '', startAt: '', calendarId: '', accountEmail: '', colour: 'red' }
  expect(schemas.meetingNoteEventSchema.parse(event)).toEqual(event)
})
