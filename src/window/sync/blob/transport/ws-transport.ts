import { buildClientHeaders, TransportError } from '#shared/sync/service/index.ts'
import { blobRequests } from './blob-requests.ts'
import { type ConnectionState, createLiveSocket, networkFailure } from './live-socket.ts'
import { errorOfFrame, type Frame } from './messages.ts'

const WS_REQUEST_TIMEOUT_MS = 30_000

interface WsTransportEvents {
  onConnectionChange?(state: ConnectionState): void
  onBlobChanged?(blobId: string, version: number, encryptedMetadataB64: string): void
  onBlobDeleted?(blobId: string): void
  onStateChanged?(cursor: number): void
  /** Called when the transport has given up. Only another `connect` tries again. */
  onReconnectExhausted?(): void
}

interface WsTransportOptions {
  workerUrl: string
  getSessionToken(): string | undefined
  events?: WsTransportEvents
  vaultId?: string | null
}

interface WaitingRequest {
  resolve(answer: Frame): void
  reject(error: unknown): void
}

/** The names that the client's headers have in an address. */
const clientParameters = () =>
  Object.entries(buildClientHeaders()).map(([name, value]) => [
    name.replace(/^x-yorv-/, '').replaceAll('-', '_'),
    value,
  ])

export type WsTransport = ReturnType<typeof wsTransport>

/** The live connection to the sync service, which reports changes as they happen. */
export function wsTransport({ workerUrl, getSessionToken, events = {}, vaultId }: WsTransportOptions) {
  const waiting = new Map<string, WaitingRequest>()
  let requestCounter = 0

  const socket = createLiveSocket({
    address() {
      const token = getSessionToken()
      if (!token) throw new TransportError('not authenticated', 'auth')
      const parameters = [['token', token], ...(vaultId ? [['vault', vaultId]] : []), ...clientParameters()]
      const query = parameters.map((pair) => pair.map(encodeURIComponent).join('=')).join('&')
      return `${workerUrl.replace(/^http/, 'ws')}/api/sync?${query}`
    },
    onMessage: handleMessage,
    onStateChange: (state) => events.onConnectionChange?.(state),
    onLost(error) {
      for (const { reject } of waiting.values()) reject(error)
    },
    onReconnectExhausted: () => events.onReconnectExhausted?.(),
  })

  function handleMessage(text: string) {
    let frame: Frame
    try {
      frame = JSON.parse(text) as Frame
    } catch (error) {
      console.warn('[wsTransport] failed to parse WebSocket message', error)
      return
    }
    switch (frame?.type) {
      case 'pong':
        return socket.receivedPong()
      case 'blob_changed':
        return events.onBlobChanged?.(
          String(frame['blobId']),
          Number(frame['version']),
          String(frame['encryptedMetadataB64']),
        )
      case 'blob_deleted':
        return events.onBlobDeleted?.(String(frame['blobId']))
      case 'state_changed':
        return events.onStateChanged?.(Number(frame['cursor']))
    }
    const request = frame?.id ? waiting.get(frame.id) : undefined
    if (frame?.type === 'error') request?.reject(errorOfFrame(frame))
    else request?.resolve(frame)
  }

  async function request<Answer>(message: Frame, signal?: AbortSignal): Promise<Answer & Frame> {
    signal?.throwIfAborted()
    if (!socket.isOpen()) await socket.connect()
    const id = `r_${++requestCounter}`
    const settled = new AbortController()
    try {
      return await new Promise((resolve, reject) => {
        waiting.set(id, { resolve: resolve as WaitingRequest['resolve'], reject })
        const timer = setTimeout(() => reject(networkFailure('request timeout')), WS_REQUEST_TIMEOUT_MS)
        settled.signal.addEventListener('abort', () => clearTimeout(timer))
        signal?.addEventListener('abort', () => reject(signal.reason), { signal: settled.signal })
        if (!socket.send(JSON.stringify({ ...message, id }))) reject(networkFailure('not connected'))
      })
    } finally {
      waiting.delete(id)
      settled.abort()
    }
  }

  return {
    get state() {
      return socket.state
    },
    connect: socket.connect,
    disconnect: socket.disconnect,
    isConnected: socket.isOpen,
    resetReconnectAttempts: socket.resetReconnectAttempts,
    request,
    ...blobRequests(request),
  }
}
