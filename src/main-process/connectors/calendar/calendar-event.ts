import { z } from 'zod'
import type { CalendarEvent } from '#shared/channels/index.ts'
import { parseLocalDate } from '#shared/paths/index.ts'

const text = z.string().catch('')
const timeSchema = z.object({ dateTime: z.string().optional(), date: z.string().optional() })
const responseSchema = z.enum(['accepted', 'tentative', 'declined', 'needsAction']).nullish().catch(null)

/** An event as Google sends it. */
const apiEventSchema = z.object({
  id: z.string().min(1),
  status: text,
  summary: text,
  description: text,
  location: text,
  start: timeSchema,
  end: timeSchema,
  originalStartTime: timeSchema.optional().catch(undefined),
  recurringEventId: text,
  attendees: z
    .array(
      z.object({
        email: text,
        displayName: z.string().nullish().catch(null),
        self: z.boolean().catch(false),
        responseStatus: responseSchema,
      }),
    )
    .catch([]),
  hangoutLink: text,
  conferenceData: z
    .object({ entryPoints: z.array(z.object({ entryPointType: text, uri: text })).catch([]) })
    .catch({ entryPoints: [] }),
  updated: text,
})

type ApiEvent = z.output<typeof apiEventSchema>

/** The same for an event of a series that is moved to another time, since its original date stays. */
function calendarEventKey({ id, recurringEventId, originalStartTime, start }: ApiEvent): string {
  const original = originalStartTime?.dateTime ?? originalStartTime?.date ?? start.dateTime ?? start.date
  return recurringEventId && original ? `${recurringEventId}-${original.slice(0, 10)}` : id
}

const isoTime = ({ dateTime, date }: z.output<typeof timeSchema>) =>
  dateTime ?? (date && parseLocalDate(date).toISOString())

/** Null for an event that is cancelled or has no time. */
export function mapCalendarEvent(given: unknown, calendarId: string, accountEmail: string): CalendarEvent | null {
  const event = apiEventSchema.safeParse(given).data
  const startAt = event && isoTime(event.start)
  const endAt = event && isoTime(event.end)
  if (!startAt || !endAt || event.status === 'cancelled') return null
  const key = calendarEventKey(event)
  return {
    eventKey: calendarId === 'primary' ? key : `${calendarId}:${key}`,
    googleEventId: event.id,
    seriesId: event.recurringEventId || null,
    title: event.summary.trim() || '(No title)',
    startAt,
    endAt,
    allDay: !event.start.dateTime,
    description: event.description,
    location: event.location,
    attendees: event.attendees.map(({ email, displayName = null, self }) => ({ email, displayName, self })),
    conferenceUrl:
      event.hangoutLink ||
      (event.conferenceData.entryPoints.find(({ entryPointType }) => entryPointType === 'video')?.uri ?? ''),
    calendarId,
    accountEmail,
    updatedAt: event.updated || new Date().toISOString(),
    responseStatus: event.attendees.find(({ self }) => self)?.responseStatus ?? null,
  }
}
