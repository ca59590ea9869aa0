import type { CalendarEvent } from '#shared/channels/index.ts'
import { addDaysToDate, parseLocalDate } from '#shared/paths/index.ts'

export interface EventsOfDay {
  /** Formatted as YYYY-MM-DD. */
  date: string
  events: CalendarEvent[]
}

/** Whether the event is listed under this day. All-day events and declined ones are not. */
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
