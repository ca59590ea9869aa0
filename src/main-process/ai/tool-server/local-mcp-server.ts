import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { McpStatus } from '#shared/channels/local-models.ts'
import { errorText } from '#shared/result.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { createRequestHandler } from './request-handler.ts'
import type { McpTokenStore } from './token-store.ts'
import type { McpVaultReader } from './vault-reader.ts'

const DEFAULT_PORT = 43123

export interface McpServerDeps {
  version: string
  copyText(text: string): Promise<void>
  tokenStore: McpTokenStore
  reader: McpVaultReader
}

interface Running {
  http: Server
  handler: ReturnType<typeof createRequestHandler>
}

export type LocalMcpServer = ReturnType<typeof createLocalMcpServer>

/** The server through which AI programs of this computer read the vault. It listens only while the user wants it. */
export function createLocalMcpServer({ version, copyText, tokenStore, reader }: McpServerDeps) {
  const describe = (state: McpStatus['state'], port: number, error?: string) => ({
    state,
    port,
    endpoint: `http://127.0.0.1:${port}/mcp`,
    ...(error && { error }),
  })
  let status = describe('disabled', DEFAULT_PORT)
  let running: Running | null = null
  let token: string | null = null

  /** Changes run one after the other, since the settings may be saved again while the server starts. */
  const inTurn = createSerialQueue()

  async function stopListening(): Promise<void> {
    const stopped = running
    running = null
    if (!stopped) return
    const closed = new Promise((resolve) => stopped.http.close(resolve))
    // Clients keep their connections open, and would keep the program from ending.
    stopped.http.closeAllConnections()
    await closed
    await stopped.handler.close().catch(() => {})
  }

  async function listen(port: number): Promise<void> {
    token = tokenStore.getOrCreate()
    const [{ createRequestHandler }, { createMcpToolServer }] = await Promise.all([
      import('./request-handler.ts'),
      import('./tools.ts'),
    ])
    const handler = createRequestHandler(
      () => createMcpToolServer(reader, version),
      () => token,
    )
    const http = createServer((request, response) => void handler.handle(request, response))
    running = { http, handler }
    http.listen(port, '127.0.0.1')
    await once(http, 'listening')
  }

  async function applyConfiguration(enabled: boolean, wantedPort: number): Promise<void> {
    const isUsable = Number.isInteger(wantedPort) && wantedPort >= 1024 && wantedPort <= 65_535
    const port = isUsable ? wantedPort : DEFAULT_PORT
    if (enabled && status.state === 'running' && status.port === port) return
    await stopListening()
    if (!enabled) {
      status = describe('disabled', port)
      return
    }
    status = describe('starting', port)
    try {
      await listen(port)
      status = describe('running', port)
    } catch (error) {
      await stopListening()
      const isTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
      const reason = isTaken ? `Another program uses port ${port}. Choose another port.` : errorText(error)
      status = describe('error', port, reason || 'MCP server failed to start')
    }
  }

  return {
    getStatus: (): McpStatus => ({ ...status, keychainAvailable: tokenStore.isAvailable() }),
    configure: (enabled: boolean, port: number) => inTurn(() => applyConfiguration(enabled, port)),
    stop: () => inTurn(() => applyConfiguration(false, status.port)),
    async copyToken(): Promise<void> {
      await copyText(token ?? tokenStore.getOrCreate())
    },
    /** Requests with the old token are refused from now on. */
    regenerateToken(): void {
      token = tokenStore.regenerate()
    },
  }
}
