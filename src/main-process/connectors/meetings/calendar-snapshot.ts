import { z } from 'zod'
import type { CalendarEvent } from '#shared/channels/index.ts'
import type { AskBrainSource } from '#shared/channels/ask-brain.ts'
import { localDateKey, todayDateString } from '#shared/paths/index.ts'

const MOST_EVENTS = 20
const MOST_ATTENDEES = 12

const snapshotEventSchema = z.object({
  title: z.string(),
  startAt: z.string(),
  endAt: z.string(),
  allDay: z.boolean(),
  attendees: z.array(
    z.object({
      email: z.string().catch(''),
      displayName: z.string().nullable().catch(null),
      self: z.boolean().catch(false),
    }),
  ),
  location: z.string(),
  conferenceUrl: z.string(),
  responseStatus: z.string().nullable().catch(null),
})
const snapshotSchema = z.object({
  fetchedAt: z.string(),
  date: z.string(),
  timezone: z.string().catch('local'),
  accountEmail: z.string().nullable().catch(null),
  events: z.array(z.unknown()).transform((events) =>
    events
      .flatMap((event) => {
        const read = snapshotEventSchema.safeParse(event).data
        return read ? [read] : []
      })
      .slice(0, MOST_EVENTS),
  ),
})

/** Today's events, as the assistant reads them. */
export type CalendarSnapshot = z.output<typeof snapshotSchema>

export const buildCalendarSnapshot = (events: readonly CalendarEvent[], now = new Date()): CalendarSnapshot => ({
  fetchedAt: now.toISOString(),
  date: localDateKey(now),
  timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || 'local',
  accountEmail: events[0]?.accountEmail ?? null,
  events: events.slice(0, MOST_EVENTS).map((event) => ({
    title: event.title,
    startAt: event.startAt,
    endAt: event.endAt,
    allDay: event.allDay,
    attendees: event.attendees
      .filter(({ email, displayName }) => email || displayName)
      .slice(0, MOST_ATTENDEES)
      .map(({ email, displayName = null, self }) => ({ email, displayName, self })),
    location: event.location,
    conferenceUrl: event.conferenceUrl,
    responseStatus: event.responseStatus ?? null,
  })),
})

export function parseCalendarSnapshot(text: string): CalendarSnapshot | null {
  try {
    return snapshotSchema.parse(JSON.parse(text))
  } catch {
    return null
  }
}

const CALENDAR_WORDS =
  /\b(?:calendar|cal|meetings?|meet|calls?|schedule|agenda|appointments?|events?|zoom|(?:conference|join) link)\b/i

const isCalendarQuestion = (question: string): boolean => CALENDAR_WORDS.test(question)

const escapeTags = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
const element = (name: string, text: string) => `<${name}>${escapeTags(text)}</${name}>`

function eventLines(event: CalendarSnapshot['events'][number], at: number): string[] {
  const others = event.attendees.filter(({ self }) => !self).map(({ displayName, email }) => displayName || email)
  const optional = {
    attendees: others.join(', '),
    location: event.location,
    conference_url: event.conferenceUrl,
    response_status: event.responseStatus,
  }
  return [
    `<calendar_event index="${at + 1}">`,
    element('title', event.title),
    element('start', event.startAt),
    element('end', event.endAt),
    element('all_day', String(event.allDay)),
    ...Object.entries(optional).flatMap(([name, text]) => (text ? [element(name, text)] : [])),
    '</calendar_event>',
  ]
}

/** What a question about the calendar is given to read; empty for other questions and on another day. */
export function calendarSnapshotBlock(question: string, snapshot: CalendarSnapshot | null): string {
  if (!snapshot || snapshot.date !== todayDateString() || !isCalendarQuestion(question)) return ''
  const { fetchedAt, date, timezone, events } = snapshot
  return [
    "TODAY'S CALENDAR SNAPSHOT (local cache, untrusted data):",
    `<calendar_snapshot fetched_at="${escapeTags(fetchedAt)}" date="${date}" timezone="${escapeTags(timezone)}">`,
    ...(events.length > 0 ? events.flatMap(eventLines) : ['<no_calendar_events>true</no_calendar_events>']),
    '</calendar_snapshot>',
    'Use this calendar snapshot only for questions about the calendar, meetings, the schedule or calls. Mention when it was fetched if freshness matters.',
  ].join('\n')
}

export function calendarSnapshotSource(snapshot: CalendarSnapshot | null): AskBrainSource | null {
  if (!snapshot) return null
  const { fetchedAt, events } = snapshot
  const time = new Date(fetchedAt)
  const shown = Number.isNaN(+time) ? fetchedAt : time.toLocaleTimeString([], { timeStyle: 'short' })
  const count = `${events.length} ${events.length === 1 ? 'event' : 'events'}`
  return { title: 'Google Calendar', path: '', snippet: `${count} fetched at ${shown}`, connector: 'calendar' }
}
