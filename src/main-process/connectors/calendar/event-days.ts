import type { CalendarEvent } from '#shared/channels/index.ts'
import { addDaysToDate, parseLocalDate } from '#shared/paths/index.ts'

export interface EventsOfDay {
  /** As YYYY-MM-DD. */
  date: string
  events: CalendarEvent[]
}

/** Neither events of a whole day nor declined ones are listed under a day. */
export const isEventOnDay = (event: CalendarEvent, date: string): boolean =>
  !event.allDay &&
  event.responseStatus !== 'declined' &&
  Date.parse(event.startAt) < +parseLocalDate(addDaysToDate(date, 1)) &&
  Date.parse(event.endAt) > +parseLocalDate(date)

export function listDaysInRange(start: string, end: string): string[] {
  const days: string[] = []
  for (let date = start; date <= end; date = addDaysToDate(date, 1)) days.push(date)
  return days
}

export const groupEventsByDay = (events: readonly CalendarEvent[], dates: readonly string[]): EventsOfDay[] =>
  dates.map((date) => ({ date, events: events.filter((event) => isEventOnDay(event, date)) }))
