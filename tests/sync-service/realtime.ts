import type { IncomingMessage } from 'node:http'
import type { Server } from 'node:https'
import { WebSocketServer, type WebSocket } from 'ws'
import type { BlobStore, VaultEvent } from './blobs.ts'
import { parseJson, Refusal } from './refusal.ts'

interface Line {
  socket: WebSocket
  account: string
  vault: string | null
  /** The device's id, since a device gets no events about its own changes. */
  device: string | null
}

interface Options {
  server: Server
  authenticate(header: string): string
  blobs: BlobStore
  atomically<T>(work: () => T): T
  onFrame(): void
}

/** Tells the devices of a vault what the others have changed, and takes the same requests as the endpoints. */
export function realtime({ server, authenticate, blobs, atomically, onFrame }: Options) {
  const sockets = new WebSocketServer({ noServer: true })
  const lines = new Set<Line>()
  let isMute = false

  function answer({ account, vault }: Line, frame: Record<string, unknown>): object {
    const id = String(frame.blobId)
    switch (frame.type) {
      case 'manifest':
        return blobs.manifest(account, vault ?? '', frame.since as number | undefined)
      case 'upload': {
        const { type: _type, id: _id, blobId: _blobId, ...body } = frame
        return blobs.upload(account, id, { ...body, vaultId: vault })
      }
      case 'download':
        return blobs.download(account, id)
      case 'delete':
        return blobs.delete(account, id, Number(frame.prevVersion))
      default:
        throw new Refusal(400, 'invalid_request', 'unknown frame')
    }
  }

  function receive(line: Line, text: string): void {
    const frame = parseJson(text) as Record<string, unknown>
    const send = (reply: object) => line.socket.send(JSON.stringify(reply))
    if (frame.type === 'ping') {
      if (!isMute) send({ type: 'pong' })
      return
    }
    const { id } = frame
    try {
      send({ type: `${String(frame.type)}_result`, id, ...atomically(() => answer(line, frame)) })
    } catch (error) {
      const { code, message, details } = error instanceof Refusal ? error : new Refusal(500, 'server')
      send({ type: 'error', id, code, message, ...details })
    }
    onFrame()
  }

  server.on('upgrade', (request: IncomingMessage, connection, head) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'https://127.0.0.1')
    let account: string
    try {
      if (pathname !== '/api/sync') throw new Refusal(404, 'not_found')
      account = authenticate(`Bearer ${searchParams.get('token') ?? ''}`)
    } catch {
      connection.end('HTTP/1.1 401 Unauthorized\r\n\r\n')
      return
    }
    sockets.handleUpgrade(request, connection, head, (socket) => {
      const line = { socket, account, vault: searchParams.get('vault'), device: searchParams.get('client_instance') }
      lines.add(line)
      socket.on('close', () => lines.delete(line))
      socket.on('message', (data) => receive(line, String(data)))
    })
  })

  return {
    tell(vault: string, event: VaultEvent, device?: string) {
      for (const line of lines)
        if (line.vault === vault && (!device || line.device !== device)) line.socket.send(JSON.stringify(event))
    },
    count: () => lines.size,
    /** Pings get no answer, as on a line that is dead without knowing it. */
    mute(muted: boolean) {
      isMute = muted
    },
    closeAll() {
      for (const { socket } of lines) socket.terminate()
    },
  }
}
