import { z } from 'zod'
import type { CalendarEvent } from '#shared/channels/index.ts'
import { daysBetween } from '#shared/paths/index.ts'
import type { EventsOfDay } from '../calendar/index.ts'
import { isoDateSchema } from '../input-schemas.ts'

/** How far from today a stored day may lie. */
const CALENDAR_CACHE_WINDOW_DAYS = 60

const cacheSchema = z.object({
  version: z.literal(1),
  accountEmail: z.string().nullable().catch(null),
  days: z.record(
    z.string(),
    z.object({ fetchedAt: z.number(), events: z.array(z.custom<CalendarEvent>((event) => event instanceof Object)) }),
  ),
})

export type CalendarEventsCache = z.output<typeof cacheSchema>

const isNear = (date: string, today: string) =>
  isoDateSchema.safeParse(date).success && Math.abs(daysBetween(date, today)) <= CALENDAR_CACHE_WINDOW_DAYS

/** The days fetched lately, so that screens can show their events before the calendar answers. */
export const calendarEventsCache = {
  empty: (): CalendarEventsCache => ({ version: 1, accountEmail: null, days: {} }),

  parse(text: string): CalendarEventsCache {
    try {
      return cacheSchema.parse(JSON.parse(text))
    } catch {
      return calendarEventsCache.empty()
    }
  },

  /** Days of another account go, and those far from today. */
  store(
    cache: CalendarEventsCache,
    accountEmail: string | null,
    days: readonly EventsOfDay[],
    fetchedAt: number,
    today: string,
  ): CalendarEventsCache {
    const kept = cache.accountEmail === accountEmail ? cache.days : {}
    const fetched = Object.fromEntries(days.map(({ date, events }) => [date, { fetchedAt, events }]))
    const near = Object.entries({ ...kept, ...fetched }).filter(([date]) => isNear(date, today))
    return { version: 1, accountEmail, days: Object.fromEntries(near) }
  },

  /** `fetchedAt` is that of the oldest day found; `complete` when all were found. */
  read({ days }: CalendarEventsCache, dates: readonly string[]) {
    const found = dates.flatMap((date) => days[date] ?? [])
    return {
      days: dates.map((date): EventsOfDay => ({ date, events: days[date]?.events ?? [] })),
      fetchedAt: found.length > 0 ? Math.min(...found.map(({ fetchedAt }) => fetchedAt)) : null,
      complete: found.length === dates.length,
    }
  },
}
