import type {
  EventName,
  EventPayload,
  MessageArgs,
  MessageName,
  RequestAnswer,
  RequestArgs,
  RequestName,
} from '#shared/channels'
import type { BridgeEvents } from '#shared/channels/protocol.ts'

export type WindowMode = 'main' | 'quick-capture' | 'task-quick-capture' | 'scratchpad-jot'

/** A loaded page with its bridge. If a window reloads, it gets a new one. */
export interface Page {
  /** The window that shows the page; a page in the user's own browser has one of its own. */
  readonly windowId: string
  readonly mode: WindowMode
  /** False once the page was left, crashed or closed; sending then does nothing. */
  readonly alive: boolean
  send<Name extends EventName>(event: Name, ...payload: EventPayload<Name>): void
  /** For the bridge script itself, which no member of `appBridge` hears. */
  tellBridge<Name extends keyof BridgeEvents>(event: Name, payload: BridgeEvents[Name]): void
  /** Runs once when the page is left, crashes or closes; at once when that has happened. */
  onGone(listener: () => void): () => void
}

/** A list may come in pieces: the page then takes them in while the rest is made, and answers when it has all. */
export type Answer<Type> = Type | Promise<Type> | ([Type] extends [unknown[]] ? AsyncIterable<Type> : never)

/** Handlers by channel, so that the compiler checks each handler's result. */
export type RequestHandlers = {
  [Name in RequestName]: (page: Page, ...args: RequestArgs<Name>) => Answer<RequestAnswer<Name>>
}

/**
 * Services of the main process register here what the page can request. Validate the arguments first, since they come
 * from outside.
 */
export interface ChannelRegistry {
  /** Registers the handler of a request. A second handler for the same request is a programming error. */
  handle<Name extends RequestName>(name: Name, handler: RequestHandlers[Name]): void
  listen<Name extends MessageName>(name: Name, handler: (page: Page, ...args: MessageArgs<Name>) => void): void
}

/** The pages that are open now. */
export interface Pages {
  all(): Page[]
  /** The main window's page, or null. Of several tabs in the user's own browser, it is the one that asked last. */
  main(): Page | null
  /** Encodes the payload once for all of them. */
  broadcast<Name extends EventName>(event: Name, ...payload: EventPayload<Name>): void
  /** To every page but the given one. */
  broadcastExcept<Name extends EventName>(page: Page, event: Name, ...payload: EventPayload<Name>): void
}
