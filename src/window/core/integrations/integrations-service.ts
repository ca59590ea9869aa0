import type { AppBridge, CalendarStatus, ConnectorStatus, IpcResult, KeychainStatus } from '#shared/channels/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'

type Connector = AppBridge['connector']

/** A platform may lack any of these. */
export interface IntegrationsPort extends Partial<
  Pick<AppBridge, 'getKeychainEncryptionStatus' | 'calendarStatus' | 'calendarConnect' | 'calendarDisconnect'>
> {
  connectorStatus?: Connector['status']
  connectorConnect?: Connector['connect']
  connectorDisconnect?: Connector['disconnect']
  connectorSetCredentials?: Connector['setCredentials']
}

export function getIntegrationsPort(): IntegrationsPort {
  const own = getPlatformPort<IntegrationsPort>('integrations')
  if (own) return own
  const { getKeychainEncryptionStatus, calendarStatus, calendarConnect, calendarDisconnect, connector } =
    findAppBridge() ?? {}
  return {
    getKeychainEncryptionStatus,
    calendarStatus,
    calendarConnect,
    calendarDisconnect,
    connectorStatus: connector?.status,
    connectorConnect: connector?.connect,
    connectorDisconnect: connector?.disconnect,
    connectorSetCredentials: connector?.setCredentials,
  }
}

const unavailable = (what: string) => ({ success: false, error: `${what} unavailable` }) as const

/** What the screens ask of the calendar and the connectors; each answers, too, where the platform lacks it. */
export const integrationsService = {
  keychainStatus: async (port: IntegrationsPort): Promise<KeychainStatus | null> =>
    (await port.getKeychainEncryptionStatus?.()) ?? null,

  /** Whether anything holds a token, or will. */
  async hasConfiguredConnector(port: IntegrationsPort): Promise<boolean> {
    const ask = (id: string) => integrationsService.connectorStatus(port, id).catch(() => null)
    const [gmail, slack, jira, calendar] = await Promise.all([
      ask('gmail'),
      ask('slack'),
      ask('jira'),
      integrationsService.calendarStatus(port).catch(() => null),
    ])
    const holds = (status: ConnectorStatus | null) => status?.connected || status?.configured === true
    return Boolean(gmail?.connected || holds(slack) || holds(jira) || calendar?.connected)
  },

  calendarStatus: async (port: IntegrationsPort): Promise<CalendarStatus | null> =>
    (await port.calendarStatus?.()) ?? null,
  calendarConnect: async (port: IntegrationsPort): Promise<IpcResult<{ accountEmail: string }>> =>
    (await port.calendarConnect?.()) ?? unavailable('Google Calendar'),
  calendarDisconnect: async (port: IntegrationsPort): Promise<IpcResult> =>
    (await port.calendarDisconnect?.()) ?? { success: false },

  connectorStatus: async (port: IntegrationsPort, id: string): Promise<ConnectorStatus | null> =>
    (await port.connectorStatus?.(id)) ?? null,
  connectorConnect: async (port: IntegrationsPort, id: string): ReturnType<Connector['connect']> =>
    (await port.connectorConnect?.(id)) ?? unavailable('Connector'),
  connectorDisconnect: async (port: IntegrationsPort, id: string): Promise<IpcResult> =>
    (await port.connectorDisconnect?.(id)) ?? unavailable('Connector'),
  connectorSetCredentials: async (
    port: IntegrationsPort,
    id: string,
    clientId: string,
    clientSecret: string,
  ): Promise<IpcResult> =>
    (await port.connectorSetCredentials?.(id, clientId.trim(), clientSecret)) ?? unavailable('Connector credentials'),
}
