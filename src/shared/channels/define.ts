/**
 * How a channel is declared. The declarations are plain data at run time, so the bridge script stays small;
 * the types travel with them, so a changed handler breaks its callers when the program is compiled.
 */
// oxlint-disable-next-line typescript/no-explicit-any
type Call = (...args: any[]) => unknown

/** A request of the page, answered once by the main process. */
export interface RequestChannel<
  Name extends string = string,
  Member extends Call = Call,
  Handler extends Call = Member,
> {
  kind: 'request'
  channel: Name
  /** Turns the member's arguments into the channel's, where they differ. */
  shape?: (...args: Parameters<Member>) => Parameters<Handler>
  types?: { member: Member; handler: Handler }
}

/** An event of the main process: what is sent, and what a subscriber's callback receives. */
export interface EventChannel<Name extends string = string, Payload = unknown, Received extends unknown[] = unknown[]> {
  kind: 'event'
  channel: Name
  /** Turns the payload into the callback's arguments; without it the payload is the only one. */
  spread?: (payload: Payload) => Received
  types?: { payload: Payload; received: Received }
}

/** A message of the page that nobody answers. */
export interface MessageChannel<Name extends string = string, Args extends unknown[] = unknown[]> {
  kind: 'message'
  channel: Name
  types?: { args: Args }
}

export const request =
  <Member extends Call, Handler extends Call = Member>() =>
  <Name extends string>(
    channel: Name,
    shape?: (...args: Parameters<Member>) => Parameters<Handler>,
  ): RequestChannel<Name, Member, Handler> => ({ kind: 'request', channel, shape })

/** `event<Payload>()`, `event()` for an event without payload. */
export const event =
  <Payload = void, Received extends unknown[] = Payload extends void ? [] : [payload: Payload]>() =>
  <Name extends string>(
    channel: Name,
    spread?: (payload: Payload) => Received,
  ): EventChannel<Name, Payload, Received> => ({ kind: 'event', channel, spread })

export const message =
  <Args extends unknown[]>() =>
  <Name extends string>(channel: Name): MessageChannel<Name, Args> => ({ kind: 'message', channel })
