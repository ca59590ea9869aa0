import type { AppBridge, CalendarDays, DayEventsAnswer } from '#shared/channels/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'

/** Returns null where the platform has no calendar. */
export interface DailyNotesPort {
  getTodayEvents(): Promise<DayEventsAnswer | null>
  getEventsForDate(date: string): Promise<DayEventsAnswer | null>
  getEventsForRange(...range: Parameters<AppBridge['calendarGetEventsForRange']>): Promise<CalendarDays | null>
  connectCalendar(): Promise<Awaited<ReturnType<AppBridge['calendarConnect']>> | null>
  createMeetingNote(
    ...event: Parameters<AppBridge['calendarCreateMeetingNote']>
  ): Promise<Awaited<ReturnType<AppBridge['calendarCreateMeetingNote']>> | null>
  onOpenDailyNoteFromTray(handler: () => void): () => void
}

/** The main process may be older than the window, or come without a calendar. */
async function ifHandled<Answer>(request: Promise<Answer> | undefined): Promise<Answer | null> {
  try {
    return (await request) ?? null
  } catch (error) {
    if (errorText(error).includes('No handler registered')) return null
    throw error
  }
}

const bridgePort: DailyNotesPort = {
  getTodayEvents: () => ifHandled(findAppBridge()?.calendarGetTodayEvents?.()),
  async getEventsForDate(date) {
    const bridge = findAppBridge()
    if (!bridge) return null
    const answer = await ifHandled(bridge.calendarGetEventsForDate?.(date))
    if (answer) return answer
    if (date === todayDateString()) return bridgePort.getTodayEvents()
    const status = await ifHandled(bridge.calendarStatus?.())
    const error = 'Restart Yorv to load calendar events for other days.'
    return { connected: status?.connected ?? false, events: [], error }
  },
  getEventsForRange: (range) => ifHandled(findAppBridge()?.calendarGetEventsForRange?.(range)),
  connectCalendar: () => ifHandled(findAppBridge()?.calendarConnect?.()),
  createMeetingNote: (event) => ifHandled(findAppBridge()?.calendarCreateMeetingNote?.(event)),
  onOpenDailyNoteFromTray: (handler) => findAppBridge()?.onOpenDailyNoteFromTray?.(() => handler()) ?? (() => {}),
}

export const getDailyNotesPort = (): DailyNotesPort => getPlatformPort<DailyNotesPort>('dailyNotes') ?? bridgePort
