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

/** One loaded page with its bridge. A window that reloads gets a new one. */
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

/** By channel, so that a handler's answer is checked as written. */
export type RequestHandlers = {
  [Name in RequestName]: (page: Page, ...args: RequestArgs<Name>) => Answer<RequestAnswer<Name>>
}

/** Where main-process services offer what the page can ask. Arguments come from outside: check them first. */
export interface ChannelRegistry {
  /** One handler for each request; a second one is a programming error. */
  handle<Name extends RequestName>(name: Name, handler: RequestHandlers[Name]): void
  listen<Name extends MessageName>(name: Name, handler: (page: Page, ...args: MessageArgs<Name>) => void): void
}

/** All pages that are open now. */
export interface Pages {
  all(): Page[]
  /** The main window's page, or null. */
  main(): Page | null
  /** Encodes the payload once for all of them. */
  broadcast<Name extends EventName>(event: Name, ...payload: EventPayload<Name>): void
  /** To every page but the given one. */
  broadcastExcept<Name extends EventName>(page: Page, event: Name, ...payload: EventPayload<Name>): void
}
