import { serviceAddresses } from '../service-addresses.ts'
import { createSecretSealer } from '../settings/index.ts'
import type { Context } from '../start/context.ts'
import { registerCalendarChannels } from './channels.ts'
import { registerConnectorChannels } from './connector-channels.ts'
import type { ConnectorHost, ConnectorRegistry, ToolRegistry } from './types.ts'

const TOKEN_PREFERENCES = [
  'integrations.googleCalendar.refreshToken',
  'integrations.gmail.refreshToken',
  'integrations.slack.accessToken',
  'integrations.jira.refreshToken',
]

type Given = Pick<Context, 'channels' | 'desktop' | 'index'>

/** The calendar, and the connectors whose tools the assistant calls. */
export function createConnectorsSubject({ channels, desktop, index }: Given) {
  const host: ConnectorHost = {
    ...createSecretSealer(desktop.keystore, 'Connectors', 'secret'),
    addresses: serviceAddresses(),
    getPreference: index.getPreference,
    setPreference: index.storePreference,
    openAddress: (url) => desktop.openAddress(url),
  }
  // Mail, chat and issues are yet to come.
  const connectors: ConnectorRegistry = { getConnector: () => undefined, listConnectors: () => [] }
  const tools: ToolRegistry = {
    listAll: () => [],
    listByConnector: () => [],
    listConnected: async () => [],
    call: async (name) => ({ success: false, error: `Unknown tool: ${name}` }),
  }

  async function restoreConnections(): Promise<void> {
    // Nothing waits for the keyring, which may first ask the user, unless it guards a token.
    if (!TOKEN_PREFERENCES.some((key) => index.getPreference(key))) return
    await desktop.keystore.ready
    for (const connector of connectors.listConnectors()) {
      try {
        connector.hydrate()
      } catch (error) {
        console.error(`[Connectors] Hydrate failed for ${connector.id}:`, error)
      }
    }
  }
  const ready = restoreConnections()

  registerCalendarChannels({ channels, desktop })
  registerConnectorChannels({ channels, host, connectors, tools, ready })

  return { tools, stop: {} }
}
