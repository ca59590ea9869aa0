import type { ToolRunResult } from '#shared/channels/index.ts'
import { errorText } from '#shared/result.ts'
import type { ConnectorRegistry, ConnectorTool, ToolRegistry } from '../types.ts'

/** Names of the errors that only a new sign-in cures. */
const NEEDS_SIGN_IN = ['RefreshTokenError', 'NotConnectedError']

/** The tools of all connectors, which the assistant chooses from by their names and descriptions. */
export function createToolRegistry({ getConnector }: Pick<ConnectorRegistry, 'getConnector'>) {
  const tools = new Map<string, ConnectorTool>()

  function register(tool: ConnectorTool): void {
    if (tools.has(tool.name)) console.warn(`[Connectors] Tool '${tool.name}' is already registered; overwriting.`)
    tools.set(tool.name, tool)
  }

  async function isConnected(connectorId: string): Promise<boolean> {
    try {
      return (await getConnector(connectorId)?.status())?.connected ?? false
    } catch (error) {
      console.warn('[toolRegistry] connector adapter status check failed', connectorId, error)
      return false
    }
  }

  const listByConnector = (connectorId: string) =>
    [...tools.values()].filter((tool) => tool.connectorId === connectorId)

  return {
    register,
    registerAll: (added: readonly ConnectorTool[]) => added.forEach(register),
    has: (name: string) => tools.has(name),
    get: (name: string) => tools.get(name),
    listAll: () => [...tools.values()],
    listByConnector,

    async listConnected() {
      const connected: ConnectorTool[] = []
      for (const id of new Set([...tools.values()].map(({ connectorId }) => connectorId))) {
        if (await isConnected(id)) connected.push(...listByConnector(id))
      }
      return connected
    },

    async call(name: string, args?: unknown): Promise<ToolRunResult> {
      const tool = tools.get(name)
      if (!tool) return { success: false, error: `Unknown tool: ${name}` }
      try {
        return { success: true, output: await tool.run(args) }
      } catch (error) {
        const needsReauth = error instanceof Error && NEEDS_SIGN_IN.includes(error.name)
        return { success: false, error: errorText(error), ...(needsReauth && { needsReauth }) }
      }
    },
  } satisfies ToolRegistry & Record<string, unknown>
}
