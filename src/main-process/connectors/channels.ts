import type { Context } from '../start/context.ts'

const NO_CALENDAR = { success: false, error: 'The calendar is not available in this version.' } as const
const NO_SEARCH = 'Search is unavailable right now'

/** Stands where the calendar and the catalogue will: none is connected. */
export function registerCalendarChannels({ channels, desktop }: Pick<Context, 'channels' | 'desktop'>): void {
  const noEvents = () => ({ connected: false, events: [] })
  channels.handle('calendar-status', () => ({ connected: false, accountEmail: null, lastSyncAt: null }))
  channels.handle('calendar-connect', () => NO_CALENDAR)
  channels.handle('calendar-disconnect', () => ({ success: true }))
  channels.handle('calendar-get-today-events', noEvents)
  channels.handle('calendar-get-events-for-date', noEvents)
  channels.handle('calendar-get-events-for-range', (_page, range) => ({
    connected: false,
    days: [],
    fetchedAt: null,
    fromCache: range?.source === 'cache',
  }))
  channels.handle('calendar-create-meeting-note', () => NO_CALENDAR)
  channels.handle('calendar-get-event-link', () => null)
  channels.handle('calendar-clear-event-link', () => NO_CALENDAR)

  channels.handle('get-keychain-encryption-status', () => ({
    available: desktop.keystore.available(),
    platform: process.platform,
  }))

  channels.handle('collections-lookup', () => ({ results: [], error: NO_SEARCH }))
  channels.handle('collections-download-cover', () => ({ success: false, error: NO_SEARCH }))
}
