import type { CalendarDays, CalendarEvent, DayEvent, DayEventsAnswer } from '#shared/channels/index.ts'
import { localDateKey, parseLocalDate, todayDateString } from '#shared/paths/index.ts'
import { handleChecked, logIpcValidationRejection, nonEmptyText } from '../channels/index.ts'
import {
  createDemoCalendar,
  groupEventsByDay,
  isEventOnDay,
  listDaysInRange,
  type Calendar,
  type EventsOfDay,
} from './calendar/index.ts'
import type { Context } from './context.ts'
import { calendarRangeSchema, isoDateSchema, meetingNoteEventSchema } from './input-schemas.ts'
import { calendarEventsCache, createMeetingNotes, type CalendarFiles } from './meetings/index.ts'

interface Given extends Omit<Context, 'desktop' | 'dataFolder'> {
  calendar: Calendar
  files: CalendarFiles
  /** The stored connection has been restored. */
  ready: Promise<void>
}

export function registerCalendarChannels(given: Given): void {
  const { channels, getVaultPath, getMainPage, calendar, files, ready } = given
  const { demoCalendarStatus, demoCalendarEventsForDay } = createDemoCalendar()
  const { findMeetingNote, createMeetingNote, clearEventLink } = createMeetingNotes({
    ...given,
    tellFolderAdded: (folder) => getMainPage()?.send('file-added', folder),
  })

  const isConnected = () => calendar.getCalendarStatus().connected
  const withNote = (event: CalendarEvent): DayEvent => ({ event, notePath: findMeetingNote(event.eventKey) })
  const withNotes = (days: readonly EventsOfDay[]) =>
    days.map(({ date, events }) => ({ date, events: events.map(withNote) }))

  channels.handle('calendar-status', async () => {
    await ready
    return demoCalendarStatus() ?? calendar.getCalendarStatus()
  })
  channels.handle('calendar-connect', async () => {
    await ready
    const demo = demoCalendarStatus()
    return demo ? { success: true, accountEmail: demo.accountEmail } : calendar.connectCalendar()
  })
  channels.handle('calendar-disconnect', async () => {
    await ready
    const isDemo = demoCalendarStatus() !== null
    if (!isDemo) await calendar.disconnectCalendar()
    await files.deleteCalendarSnapshot()
    if (!isDemo) await files.deleteCalendarEventsCache()
    return { success: true }
  })

  async function eventsOfDay(date: string): Promise<DayEventsAnswer> {
    const isToday = date === todayDateString()
    await ready
    try {
      const demo = demoCalendarEventsForDay(date, getVaultPath())
      if (demo) {
        if (isToday) await files.writeCalendarSnapshot(demo.map(({ event }) => event))
        return { connected: true, events: demo }
      }
      const fetched = await calendar.fetchCalendarEvents(date, date)
      if (!fetched) {
        if (!isConnected()) await files.deleteCalendarSnapshot()
        return { connected: false, events: [] }
      }
      const events = fetched.filter((event) => isEventOnDay(event, date))
      if (isToday) await files.writeCalendarSnapshot(events)
      return { connected: true, events: events.map(withNote) }
    } catch (error) {
      console.error('[Calendar] Failed to fetch today events:', error)
      return { connected: isConnected(), events: [], error: String(error) }
    }
  }

  channels.handle('calendar-get-today-events', () => eventsOfDay(todayDateString()))
  channels.handle('calendar-get-events-for-date', async (_page, date) => {
    const result = isoDateSchema.safeParse(date)
    // A day such as the 31st of February is read as the one that it leads to.
    if (result.success) return eventsOfDay(localDateKey(parseLocalDate(result.data)))
    logIpcValidationRejection('calendar-get-events-for-date', 'date must be YYYY-MM-DD')
    await ready
    return { connected: demoCalendarStatus() !== null || isConnected(), events: [], error: 'invalid input' }
  })

  async function cachedDays(dates: readonly string[], error?: unknown): Promise<CalendarDays> {
    const { days, fetchedAt } = calendarEventsCache.read(await files.readCalendarEventsCache(), dates)
    return {
      connected: isConnected(),
      days: withNotes(days),
      fetchedAt,
      fromCache: true,
      ...(error !== undefined && { error: String(error) }),
    }
  }

  channels.handle('calendar-get-events-for-range', async (_page, range): Promise<CalendarDays> => {
    await ready
    const nothing = { days: [], fetchedAt: null, fromCache: false }
    const result = calendarRangeSchema.safeParse(range)
    if (!result.success) {
      logIpcValidationRejection('calendar-get-events-for-range', result.error)
      return { ...nothing, connected: isConnected(), error: 'invalid input' }
    }
    const { start, end, source } = result.data
    const dates = listDaysInRange(start, end)
    if (demoCalendarStatus()) {
      const vault = getVaultPath()
      const days = dates.map((date) => ({ date, events: demoCalendarEventsForDay(date, vault) ?? [] }))
      return { connected: true, days, fetchedAt: Date.now(), fromCache: false }
    }
    const notConnected = (): CalendarDays => {
      const { needsSignIn } = calendar.getCalendarStatus()
      return { ...nothing, connected: false, ...(needsSignIn && { needsSignIn }) }
    }
    const { connected, accountEmail } = calendar.getCalendarStatus()
    if (!connected) return { ...notConnected(), fromCache: source === 'cache' }
    if (source === 'cache') return cachedDays(dates)

    try {
      const events = await calendar.fetchCalendarEvents(start, end)
      if (!events) {
        if (!isConnected()) {
          await files.deleteCalendarSnapshot()
          await files.deleteCalendarEventsCache()
        }
        return notConnected()
      }
      const days = groupEventsByDay(events, dates)
      const fetchedAt = Date.now()
      const today = todayDateString()
      files.updateCalendarEventsCache((cache) => calendarEventsCache.store(cache, accountEmail, days, fetchedAt, today))
      const ofToday = days.find(({ date }) => date === today)
      if (ofToday) await files.writeCalendarSnapshot(ofToday.events)
      return { connected: true, days: withNotes(days), fetchedAt, fromCache: false }
    } catch (error) {
      console.error('[Calendar] Failed to fetch events for range:', error)
      return cachedDays(dates, error)
    }
  })

  handleChecked(channels, 'calendar-create-meeting-note', { schema: meetingNoteEventSchema }, (_page, event) =>
    createMeetingNote(event),
  )
  const keyCheck = nonEmptyText('eventKey')
  handleChecked(channels, 'calendar-get-event-link', { ...keyCheck, refusal: null }, (_page, key) => {
    const notePath = findMeetingNote(key)
    return notePath === null ? null : { notePath }
  })
  handleChecked(channels, 'calendar-clear-event-link', keyCheck, async (_page, key) => {
    await clearEventLink(key)
    return { success: true }
  })
}
