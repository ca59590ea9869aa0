import type { Readable, Writable } from 'node:stream'

type Params = Record<string, unknown>
// Answers of the DevTools protocol are read where they are asked for.
// oxlint-disable-next-line typescript/no-explicit-any
export type Answer = any
type EventListener = (params: Answer) => void

/** The connection to one page, worker or frame, or to the browser itself if there is no id. */
export interface Session {
  readonly id: string | undefined
  send(method: string, params?: Params): Promise<Answer>
  on(event: string, listener: EventListener): void
}

export interface DevtoolsPipe {
  browser: Session
  session(id: string): Session
  forget(id: string): void
}

/**
 * Speaks to Chromium through two file descriptors, in JSON messages ended by a zero byte.
 * A general client library would cost a quarter of a second at each start.
 */
export function connectDevtools(output: Readable, input: Writable, whenClosed: () => void): DevtoolsPipe {
  const waiting = new Map<
    number,
    { session: string | undefined; method: string; resolve(value: Answer): void; reject(error: Error): void }
  >()
  const listeners = new Map<string | undefined, Map<string, EventListener[]>>()
  let lastId = 0
  let parts: Buffer[] = []
  let closed = false

  const receive = (text: string) => {
    const message = JSON.parse(text)
    if (message.id === undefined) {
      for (const listener of listeners.get(message.sessionId)?.get(message.method) ?? []) listener(message.params)
      return
    }
    const request = waiting.get(message.id)
    if (!request) return
    waiting.delete(message.id)
    if (message.error) request.reject(new Error(`${request.method}: ${message.error.message}`))
    else request.resolve(message.result)
  }
  output.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end))
      const text = parts.length === 1 ? parts[0]!.toString() : Buffer.concat(parts).toString()
      parts = []
      start = end + 1
      receive(text)
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })

  const fail = (matches: (session: string | undefined) => boolean, reason: string) => {
    for (const [id, request] of waiting) {
      if (!matches(request.session)) continue
      waiting.delete(id)
      request.reject(new Error(`${request.method}: ${reason}`))
    }
  }
  const close = () => {
    if (closed) return
    closed = true
    fail(() => true, 'the browser has ended')
    whenClosed()
  }
  output.on('close', close)
  output.on('error', close)
  input.on('error', close)

  const session = (id: string | undefined): Session => ({
    id,
    send(method, params = {}) {
      if (closed) return Promise.reject(new Error(`${method}: the browser has ended`))
      const requestId = ++lastId
      return new Promise((resolve, reject) => {
        waiting.set(requestId, { session: id, method, resolve, reject })
        input.write(`${JSON.stringify({ id: requestId, method, params, sessionId: id })}\0`)
      })
    },
    on(event, listener) {
      const own = listeners.get(id) ?? new Map<string, EventListener[]>()
      listeners.set(id, own)
      own.set(event, [...(own.get(event) ?? []), listener])
    },
  })

  return {
    browser: session(undefined),
    session,
    forget(id) {
      listeners.delete(id)
      fail((own) => own === id, 'the page has closed')
    },
  }
}
