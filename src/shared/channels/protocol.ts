import type { ErrorDescription } from './codec.ts'

/** What travels between a page and the main process; each message is one encoded tuple. */
export type FromPage =
  | [kind: 'request', id: number, channel: string, args: unknown[]]
  | [kind: 'message', channel: string, args: unknown[]]

export type ToPage =
  | [kind: 'answer', id: number, value: unknown]
  | [kind: 'failure', id: number, error: ErrorDescription]
  | [kind: 'event', channel: string, payload: unknown]

/** Where the page's server takes the bridge's socket. */
export const bridgePath = '/bridge'

/** Requests of the bridge script itself, which no member of `appBridge` passes on as they are. */
export interface BridgeRequests {
  /** Corrections for a word, none when it is spelled right. */
  'bridge:corrections': (word: string) => string[]
  /** Paths on disk of the files that the page keeps in the named global variable. */
  'bridge:file-paths': (variable: string) => string[]
}
