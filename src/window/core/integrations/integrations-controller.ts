import { errorText, type IpcResult } from '#shared/result.ts'
import { sendWindowEvent } from '../registry/window-events.ts'
import { trackEvent } from '../telemetry/track-event.ts'
import { getIntegrationsPort, integrationsService as service } from './integrations-service.ts'

export const CALENDAR_NEEDS_SIGN_IN = 'Google Calendar needs a new sign-in.'

/** The screen on which the user connects the calendar. */
type CalendarSource = 'settings' | 'onboarding' | 'planner'

/** Returns the domain of an email address, which is all that analytics get. */
function accountDomainOf(accountEmail: string | null | undefined): string {
  const at = accountEmail?.lastIndexOf('@') ?? -1
  return (at >= 0 && accountEmail?.slice(at + 1)) || 'unknown'
}

/** Returns in words why the user is not signed in to the calendar. */
const inWords = (error: string | undefined) =>
  error?.startsWith('OAuth error: access_denied')
    ? "You didn't allow Yorv to read your calendar, so it is not connected."
    : error || 'Failed to connect'

const reasonOf = (reason: string | undefined) => reason || 'unknown'

/** Screens that show events don't wait until they would ask again. */
function tellChanged<Answer extends IpcResult>(answer: Answer): Answer {
  if (answer.success) sendWindowEvent('calendar-changed')
  return answer
}

function createIntegrationsController() {
  const report = (event: string, properties: object) => void trackEvent(event, { ...properties })

  const controller = {
    keychainStatus: () => service.keychainStatus(getIntegrationsPort()),
    hasConfiguredConnector: () => service.hasConfiguredConnector(getIntegrationsPort()),
    calendarStatus: () => service.calendarStatus(getIntegrationsPort()),
    calendarConnect: () => service.calendarConnect(getIntegrationsPort()).then(tellChanged),
    calendarDisconnect: () => service.calendarDisconnect(getIntegrationsPort()).then(tellChanged),
    connectorStatus: (id: string) => service.connectorStatus(getIntegrationsPort(), id),
    connectorConnect: (id: string) => service.connectorConnect(getIntegrationsPort(), id),
    connectorDisconnect: (id: string) => service.connectorDisconnect(getIntegrationsPort(), id),
    connectorSetCredentials: (id: string, clientId: string, clientSecret: string) =>
      service.connectorSetCredentials(getIntegrationsPort(), id, clientId, clientSecret),

    keychainWarningShown: (platform: string) => report('keychain_warning_shown', { platform }),
    keychainWarningDismissed: (platform: string) => report('keychain_warning_dismissed', { platform }),
    calendarConnectStarted: (source: CalendarSource = 'settings') =>
      report('calendar_connect_started', { provider: 'google', source }),
    calendarConnectCompleted: (accountEmail: string | undefined, source: CalendarSource = 'settings') =>
      report('calendar_connect_completed', {
        provider: 'google',
        source,
        account_domain: accountDomainOf(accountEmail),
      }),
    calendarConnectFailed: (reason: string | undefined, source: CalendarSource = 'settings') =>
      report('calendar_connect_failed', { provider: 'google', source, reason: reasonOf(reason) }),
    calendarDisconnected: () => report('calendar_disconnected', { provider: 'google' }),
    connectorConnectStarted: (provider: string) => report('connector_connect_started', { provider }),
    connectorConnectCompleted: (provider: string, accountEmail: string | undefined) =>
      report('connector_connect_completed', { provider, account_domain: accountDomainOf(accountEmail) }),
    connectorConnectFailed: (provider: string, reason: string | undefined) =>
      report('connector_connect_failed', { provider, reason: reasonOf(reason) }),
    connectorDisconnected: (provider: string) => report('connector_disconnected', { provider }),

    /** Signs in to the calendar in the browser. Returns null, or the reason why that failed. */
    async signInToCalendar(source: CalendarSource): Promise<string | null> {
      controller.calendarConnectStarted(source)
      const answer = await controller.calendarConnect().catch((failure: unknown) => ({
        success: false as const,
        error: errorText(failure),
        accountEmail: undefined,
      }))
      if (answer.success) controller.calendarConnectCompleted(answer.accountEmail, source)
      else controller.calendarConnectFailed(answer.error, source)
      return answer.success ? null : inWords(answer.error)
    },
  }
  return controller
}

export const integrationsController = createIntegrationsController()
