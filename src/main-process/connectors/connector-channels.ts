import type { IpcResult, ToolEntry } from '#shared/channels/index.ts'
import { errorText } from '#shared/result.ts'
import { handleChecked, nonEmptyText, type ChannelRegistry } from '../channels/index.ts'
import { connectorCredentialsSchema, toolCallSchema } from './input-schemas.ts'
import type { ConnectorHost, ConnectorRegistry, ConnectorTool, ToolRegistry } from './types.ts'

const unknown = (id: string) => ({ success: false, error: `Unknown connector: ${id}` }) as const

const toolEntry = ({ name, connectorId, description, inputSchema }: ConnectorTool): ToolEntry => ({
  name,
  connectorId,
  description,
  inputSchema,
})

/** For these services, users have to register an app of their own. */
const TAKE_CREDENTIALS = ['slack', 'jira']

async function setConnectorCredentials(
  setPreference: ConnectorHost['setPreference'],
  connectorId: string,
  clientId: string,
  sealedSecret: string,
): Promise<IpcResult> {
  if (!TAKE_CREDENTIALS.includes(connectorId)) {
    return { success: false, error: `Connector '${connectorId}' does not accept client credentials.` }
  }
  try {
    await setPreference(`integrations.${connectorId}.clientId`, clientId)
    await setPreference(`integrations.${connectorId}.clientSecret`, sealedSecret)
    return { success: true }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}

interface Given {
  channels: ChannelRegistry
  host: ConnectorHost
  connectors: ConnectorRegistry
  tools: ToolRegistry
  /** The stored connections have been restored. */
  ready: Promise<void>
}

export function registerConnectorChannels({ channels, host, connectors, tools, ready }: Given): void {
  channels.handle('connector:list', async () => {
    await ready
    return Promise.all(
      connectors.listConnectors().map(async (connector) => ({
        id: connector.id,
        displayName: connector.displayName,
        status: await connector.status(),
      })),
    )
  })
  const check = nonEmptyText('providerId')
  handleChecked(channels, 'connector:status', { ...check, refusal: null }, async (_page, id) => {
    await ready
    return (await connectors.getConnector(id)?.status()) ?? null
  })
  handleChecked(channels, 'connector:connect', check, async (_page, id) => {
    await ready
    return (await connectors.getConnector(id)?.connect()) ?? unknown(id)
  })
  handleChecked(channels, 'connector:disconnect', check, async (_page, id) => {
    const connector = connectors.getConnector(id)
    if (!connector) return unknown(id)
    await ready
    await connector.disconnect()
    return { success: true }
  })

  channels.handle('connector:list-tools', (_page, id) =>
    (id ? tools.listByConnector(id) : tools.listAll()).map(toolEntry),
  )
  handleChecked(
    channels,
    'connector:call-tool',
    {
      schema: toolCallSchema,
      input: (name, args) => ({ name, args }),
      reason: 'toolName must be non-empty string',
      refusal: { error: 'invalid input' },
    },
    async (_page, { name, args }) => {
      await ready
      return tools.call(name, args)
    },
  )

  handleChecked(
    channels,
    'connector:set-credentials',
    {
      schema: connectorCredentialsSchema,
      input: (providerId, clientId, clientSecret) => ({ providerId, clientId, clientSecret }),
    },
    (_page, { providerId, clientId, clientSecret }) => {
      const sealed = host.sealSecret(clientSecret)
      if (sealed === undefined) {
        return { success: false, error: 'The system keychain is unavailable, so the client secret was not stored.' }
      }
      return setConnectorCredentials(host.setPreference, providerId, clientId, sealed)
    },
  )
}
