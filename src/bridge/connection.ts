import { decode, encode, restoreError, type Encoded } from '#shared/channels/codec.ts'
import { CONNECTION_LOST, PROGRAM_ENDED, type FromPage, type ToPage } from '#shared/channels/protocol.ts'

export interface Connection {
  request(channel: string, args: unknown[]): Promise<unknown>
  send(channel: string, args: unknown[]): void
  subscribe(event: string, listener: (payload: unknown) => void): () => void
}

const shortestPause = 100
const longestPause = 2000

/**
 * Keeps one socket to the main process. What is asked before it is open waits; when it breaks, all that waits
 * for an answer fails, since it is unknown what was still done, and a new one is opened.
 */
export function connect(openSocket: () => WebSocket): Connection {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void; parts?: unknown[][] }>()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  let socket: WebSocket
  let unsent: Encoded[] = []
  let frames: ArrayBuffer[] = []
  let lastId = 0
  let pause = shortestPause
  let hasEnded = false

  function open() {
    socket = openSocket()
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => {
      pause = shortestPause
      const messages = unsent
      unsent = []
      for (const message of messages) transmit(message)
    }
    socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data !== 'string') {
        frames.push(data)
        return
      }
      const received = frames
      frames = []
      receive(decode(data, received) as ToPage)
    }
    socket.onclose = ({ code }) => {
      frames = []
      unsent = []
      const lost = [...waiting.values()]
      waiting.clear()
      for (const { reject } of lost) reject(new Error(CONNECTION_LOST))
      // Another user's program may take the port, and must not get what is typed here.
      hasEnded = code === PROGRAM_ENDED
      if (hasEnded) return
      setTimeout(open, pause)
      pause = Math.min(pause * 2, longestPause)
    }
  }

  function receive(message: ToPage) {
    if (message[0] === 'event') {
      const [, event, payload] = message
      // A copy: a listener added while an event is delivered gets only the next one.
      const subscribed = Array.from(listeners.get(event) ?? [])
      for (const listener of subscribed) {
        try {
          listener(payload)
        } catch (error) {
          console.error(`[Bridge] A listener of '${event}' failed:`, error)
        }
      }
      return
    }
    const [kind, id, content] = message
    const request = waiting.get(id)
    if (kind === 'part') {
      if (request) (request.parts ??= []).push(content)
      return
    }
    waiting.delete(id)
    if (kind === 'answer')
      request?.resolve(request.parts ? ([] as unknown[]).concat(...request.parts, content) : content)
    else request?.reject(restoreError(content))
  }

  function transmit(message: Encoded) {
    if (socket.readyState !== socket.OPEN) {
      unsent.push(message)
      return
    }
    for (const frame of message.frames) socket.send(frame as Uint8Array<ArrayBuffer>)
    socket.send(message.text)
  }

  const post = (message: FromPage) => transmit(encode(message))

  open()
  return {
    request: (channel, args) =>
      new Promise((resolve, reject) => {
        if (hasEnded) throw new Error(CONNECTION_LOST)
        const id = ++lastId
        post(['request', id, channel, args])
        waiting.set(id, { resolve, reject })
      }),
    send: (channel, args) => post(['message', channel, args]),
    subscribe(event, listener) {
      const entry = (payload: unknown) => listener(payload)
      const all = listeners.get(event) ?? new Set()
      listeners.set(event, all.add(entry))
      return () => void all.delete(entry)
    },
  }
}
