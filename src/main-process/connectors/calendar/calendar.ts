import type { CalendarEvent } from '#shared/channels/index.ts'
import { createGoogleAccount } from '../google-account/index.ts'
import { RefreshTokenError } from '../sign-in/index.ts'
import type { ConnectorHost } from '../types.ts'
import { CalendarAuthError, createGoogleCalendar } from './google-calendar.ts'

export type Calendar = ReturnType<typeof createCalendar>

/** The calendars of the one connected Google account, which are only read. */
export function createCalendar(host: ConnectorHost) {
  const account = createGoogleAccount({
    host,
    connectorId: 'calendar',
    preferences: 'googleCalendar',
    name: 'Calendar',
    provider: 'Google',
    scopes: ['userinfo.email', 'calendar.events.readonly', 'calendar.calendarlist.readonly'],
    messages: {
      connected: 'You can close this tab and head back to the app - your meetings are syncing now.',
      cancelled: 'You can close this tab.',
    },
  })

  /** Null when no calendar is connected, or no longer. Dates are local, as YYYY-MM-DD. */
  async function fetchCalendarEvents(start: string, end: string, isSecondTry = false): Promise<CalendarEvent[] | null> {
    const { accountEmail } = account.getStatus()
    if (accountEmail === null) return null
    try {
      const accessToken = await account.getAccessToken()
      const calendar = createGoogleCalendar(host.addresses.google.calendar, accessToken, accountEmail)
      const events = await calendar.fetchAllCalendarEvents(start, end)
      await account.markSynced()
      // Disconnected meanwhile, or connected to another account.
      if (account.getStatus().accountEmail !== accountEmail) return await fetchCalendarEvents(start, end)
      return events
    } catch (error) {
      if (error instanceof RefreshTokenError) return null
      if (!(error instanceof CalendarAuthError) || isSecondTry) throw error
      account.forceRefresh()
      return fetchCalendarEvents(start, end, true)
    }
  }

  return {
    hydrateCalendarConnection: account.hydrate,
    getCalendarStatus: account.getStatus,
    connectCalendar: account.connect,
    disconnectCalendar: account.disconnect,
    fetchCalendarEvents: (start: string, end: string) => fetchCalendarEvents(start, end),
  }
}
