import type { WebSocket } from 'ws'
import { decode, describeError, encode, type Encoded } from '#shared/channels/codec.ts'
import type { BridgeRequests, FromPage, ToPage } from '#shared/channels/protocol.ts'
import { encodeAnswer, type EncodedAnswer } from './encode-answer.ts'
import type { ChannelRegistry, Page, Pages, WindowMode } from './types.ts'

interface PageIdentity {
  windowId: string
  mode: WindowMode
}

/** Handles what the bridge script itself asks. */
export type BridgeServices = {
  [Name in keyof BridgeRequests]: (
    page: Page,
    ...args: Parameters<BridgeRequests[Name]>
  ) => ReturnType<BridgeRequests[Name]> | Promise<ReturnType<BridgeRequests[Name]>>
}

export interface Channels {
  registry: ChannelRegistry
  pages: Pages
  /** Takes the socket of a page that has just loaded. */
  connect(socket: WebSocket, identity: PageIdentity): Page
}

type Handler = (page: Page, ...args: unknown[]) => unknown

export function createChannels(
  services: Partial<BridgeServices> = {},
  /** Returns null if the request can be answered now. */
  untilAnswerable: (channel: string) => Promise<unknown> | null = () => null,
): Channels {
  const handlers = new Map<string, Handler>(Object.entries(services) as [string, Handler][])
  const listeners = new Map<string, Handler>()
  const pages = new Set<ConnectedPage>()

  const add = (kind: string, map: Map<string, Handler>, name: string, handler: Handler) => {
    if (map.has(name)) throw new Error(`A second ${kind} was registered for '${name}'`)
    map.set(name, handler)
  }

  async function answer(page: ConnectedPage, id: number, channel: string, args: unknown[]) {
    try {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      const waiting = untilAnswerable(channel)
      if (waiting) await waiting
      const value = await handler(page, ...args)
      for await (const part of encodeAnswer(id, value)) page.deliver(part)
    } catch (error) {
      page.deliver(encodeForPage(['failure', id, describeError(error)]))
    }
  }

  function receive(page: ConnectedPage, [kind, ...rest]: FromPage) {
    if (kind === 'request') {
      const [id, channel, args] = rest as [number, string, unknown[]]
      // Of several tabs in the user's own browser, the last one that asked is the main page: dialogs belong there.
      pages.delete(page)
      pages.add(page)
      void answer(page, id, channel, args)
      return
    }
    const [channel, args] = rest as [string, unknown[]]
    try {
      listeners.get(channel)?.(page, ...args)
    } catch (error) {
      console.error(`[Channels] Listener of '${channel}' failed:`, error)
    }
  }

  const sendToAll = (channel: string, payload: unknown, except?: Page) => {
    const receivers = [...pages].filter((page) => page !== except)
    if (receivers.length === 0) return
    const event = forSeveral(encodeForPage(['event', channel, payload]))
    for (const page of receivers) page.deliver(event)
  }

  return {
    registry: {
      handle: (name, handler) => add('handler', handlers, name, handler as Handler),
      listen: (name, handler) => add('listener', listeners, name, handler as Handler),
    },
    pages: {
      all: () => [...pages],
      main: () => [...pages].findLast((page) => page.mode === 'main') ?? null,
      broadcast: (event, ...payload) => sendToAll(event, payload[0]),
      broadcastExcept: (page, event, ...payload) => sendToAll(event, payload[0], page),
    },
    connect(socket, identity) {
      // The new page of a window that reloads can arrive before the old one's socket is seen to close.
      for (const old of pages) if (old.windowId === identity.windowId) old.leave()
      const page = new ConnectedPage(socket, identity, () => pages.delete(page))
      pages.add(page)
      receiveMessages(socket, page, receive)
      return page
    },
  }
}

function receiveMessages(
  socket: WebSocket,
  page: ConnectedPage,
  receive: (page: ConnectedPage, message: FromPage) => void,
) {
  let frames: ArrayBuffer[] = []
  socket.binaryType = 'arraybuffer'
  socket.on('message', (data, isBinary) => {
    if (!page.alive) return
    if (isBinary) {
      frames.push(data as ArrayBuffer)
      return
    }
    const received = frames
    frames = []
    try {
      receive(page, decode((data as Buffer).toString(), received) as FromPage)
    } catch (error) {
      console.error('[Channels] A page sent what cannot be read:', error)
      page.leave()
    }
  })
  socket.on('close', () => page.leave())
  socket.on('error', () => page.leave())
}

const encodeForPage = (message: ToPage) => encode(message)

/** The text as bytes, so that it is turned into them once and not for each page. */
const forSeveral = ({ text, frames }: Encoded): EncodedAnswer => ({ text: Buffer.from(text), frames })

class ConnectedPage implements Page {
  readonly windowId: string
  readonly mode: WindowMode
  alive = true
  #socket: WebSocket
  #goneListeners = new Set<() => void>()

  constructor(socket: WebSocket, { windowId, mode }: PageIdentity, removed: () => void) {
    this.windowId = windowId
    this.mode = mode
    this.#socket = socket
    this.#goneListeners.add(removed)
  }

  send(event: string, payload?: unknown) {
    if (this.alive) this.deliver(encodeForPage(['event', event, payload]))
  }

  tellBridge(event: string, payload: unknown) {
    this.send(event, payload)
  }

  deliver({ text, frames }: EncodedAnswer) {
    if (!this.alive || this.#socket.readyState !== this.#socket.OPEN) return
    for (const frame of frames) this.#socket.send(frame, { binary: true })
    this.#socket.send(text, { binary: false })
  }

  onGone(listener: () => void) {
    if (!this.alive) {
      listener()
      return () => {}
    }
    // Wrapped, so that a listener added twice runs twice and each remover takes only its own.
    const entry = () => listener()
    this.#goneListeners.add(entry)
    return () => this.#goneListeners.delete(entry)
  }

  leave() {
    if (!this.alive) return
    this.alive = false
    this.#socket.terminate()
    for (const listener of this.#goneListeners) {
      try {
        listener()
      } catch (error) {
        console.error('[Channels] A listener for the end of a page failed:', error)
      }
    }
    this.#goneListeners.clear()
  }
}
