import type { IpcResult } from '#shared/result.ts'
import { errorText } from '#shared/result.ts'
import type { Context } from '../context.ts'
import type { LocalMcpServer } from './local-mcp-server.ts'

async function attempt(work: () => unknown, otherwise: string): Promise<IpcResult> {
  try {
    await work()
    return { success: true }
  } catch (error) {
    return { success: false, error: errorText(error) || otherwise }
  }
}

/** For the server's card in the settings. The token itself never goes to a page. */
export function registerMcpIpc({ handle }: Context['channels'], server: LocalMcpServer): void {
  handle('yorv-mcp-status', () => server.getStatus())
  handle('yorv-mcp-copy-token', () => attempt(server.copyToken, 'Token could not be copied'))
  handle('yorv-mcp-regenerate-token', () => attempt(server.regenerateToken, 'Token could not be regenerated'))
}
