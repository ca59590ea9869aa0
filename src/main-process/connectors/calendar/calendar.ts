import type { CalendarEvent, CalendarStatus, IpcResult } from '#shared/channels/index.ts'
import { createGoogleAccount } from '../google-account/index.ts'
import { RefreshTokenError, runWithRetry } from '../sign-in/index.ts'
import type { ConnectorHost } from '../types.ts'
import { CalendarAuthError, createGoogleCalendar } from './google-calendar.ts'

const PREFERENCE = 'integrations.googleCalendar'
const NEEDS_SIGN_IN = `${PREFERENCE}.needsSignIn`

export type Calendar = ReturnType<typeof createCalendar>

/** The calendars of the one connected Google account, which are only read. */
export function createCalendar(host: ConnectorHost) {
  const account = createGoogleAccount({
    host,
    connectorId: 'googleCalendar',
    name: 'Calendar',
    provider: 'Google',
    scopes: ['userinfo.email', 'calendar.events.readonly', 'calendar.calendarlist.readonly'],
    messages: {
      connected: 'You can close this tab and head back to the app - your meetings are syncing now.',
      cancelled: 'You can close this tab.',
    },
    onRefused: () => host.setPreference(NEEDS_SIGN_IN, 'true'),
  })

  /** An account stays stored without its token if the keystore could not keep the token, or no longer opens it. */
  const needsSignIn = () =>
    !account.get() && [NEEDS_SIGN_IN, `${PREFERENCE}.accountEmail`].some((key) => Boolean(host.getPreference(key)))
  const forgetRefusal = async () => {
    if (host.getPreference(NEEDS_SIGN_IN)) await host.setPreference(NEEDS_SIGN_IN, '')
  }

  return {
    hydrateCalendarConnection: account.hydrate,
    getCalendarStatus(): CalendarStatus & { accountEmail: string | null } {
      const { connected, accountLabel, lastSyncAt } = account.status()
      return { connected, accountEmail: accountLabel, lastSyncAt, ...(needsSignIn() && { needsSignIn: true }) }
    },
    async connectCalendar(): Promise<IpcResult<{ accountEmail: string }>> {
      const result = await account.connect()
      if (!result.success) return result
      await forgetRefusal()
      return { success: true, accountEmail: result.accountLabel }
    },
    async disconnectCalendar(): Promise<void> {
      await account.disconnect()
      await forgetRefusal()
    },

    /** Null when no calendar is connected, or no longer. Dates are local, as YYYY-MM-DD. */
    async fetchCalendarEvents(start: string, end: string): Promise<CalendarEvent[] | null> {
      const connection = account.get()
      if (!connection) return null
      const { accountEmail } = connection
      try {
        const events = await runWithRetry(
          account,
          (error) => error instanceof CalendarAuthError,
          (accessToken) =>
            createGoogleCalendar(host.addresses.google.calendar, accessToken, accountEmail).fetchAllCalendarEvents(
              start,
              end,
            ),
        )
        await account.markSynced()
        // Disconnected meanwhile, or connected to another account: these events are no longer the user's.
        return account.get()?.accountEmail === accountEmail ? events : null
      } catch (error) {
        if (error instanceof RefreshTokenError || !account.get()) return null
        throw error
      }
    },
  }
}
