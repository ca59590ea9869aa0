import { join } from 'node:path'
import type { Context } from '../context.ts'
import { registerMcpIpc } from './channels.ts'
import { createLocalMcpServer } from './local-mcp-server.ts'
import { createMcpTokenStore } from './token-store.ts'
import { createMcpVaultReader } from './vault-reader.ts'

export function createToolServerSubject(context: Context, version: string) {
  const { channels, desktop, dataFolder, getSetting } = context
  const server = createLocalMcpServer({
    version,
    copyText: (text) => desktop.clipboard.writeText(text),
    tokenStore: createMcpTokenStore(join(dataFolder, 'mcp/access-token.bin'), desktop.keystore),
    reader: createMcpVaultReader(context),
  })
  registerMcpIpc(channels, server)

  /** To be called again after each change of the settings. */
  const configureToolServer = () =>
    void server.configure(getSetting('advanced.mcpServerEnabled'), getSetting('advanced.mcpServerPort'))
  async function startToolServer(): Promise<void> {
    const unlocked = getSetting('advanced.mcpServerEnabled') && desktop.keystore.unlock({ isPatient: true })
    await desktop.keystore.ready
    configureToolServer()
    // The user may have taken long to unlock the keyring. A server that runs by now goes on.
    if (await unlocked) configureToolServer()
  }
  return {
    configureToolServer,
    // Not awaited: the keyring may first ask the user.
    start: { 'AI-tool server': () => void startToolServer() },
    stop: { 'AI-tool server': server.stop },
  }
}
