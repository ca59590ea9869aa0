/** What a window asks the assistant, and what it gets. */
export type AskBrainScope =
  | { mode: 'notes'; notePaths: string[] }
  | { mode: 'folder'; folderPath: string }
  | { mode: 'global' }

export type AskBrainRole = 'user' | 'assistant'

export interface AskBrainTurn {
  role: AskBrainRole
  content: string
  /** From which an answer was made. */
  notePaths?: string[]
}

/** A note, or a service that was asked, from which an answer was made. */
export interface AskBrainSource {
  title: string
  /** Empty for services. */
  path: string
  snippet: string
  /** The name by which the answer cites the source: S1, S2 … */
  sourceId?: string
  connector?: string
}

/** Why no service was asked, or why the managed service refused. */
export type AskBrainBlockedReason =
  | 'no_session'
  | 'no_api_key'
  | 'no_ollama_model'
  | 'subscription_required'
  | 'quota_exceeded'
  | 'service_at_capacity'

export interface AskBrainResult {
  answer: string
  sources: AskBrainSource[]
  /** Why the answer ended before it was complete, for the user to read below it. */
  cut?: string
  /** For the user, in place of the answer. */
  error?: string
  blocked_reason?: AskBrainBlockedReason
  /** The service refused the key, does not know the model or does not run, so asking again is no use. */
  needsSetup?: boolean
  /** With a missing set-up only. */
  provider?: string
}

/** Sources replace those before, `deltaText` is appended. The last chunk is `done` or `error`. */
export type AskBrainStreamChunk =
  | { sources: AskBrainSource[] }
  | { deltaText: string }
  | { toolCall: { name: string; status: 'calling' | 'complete' } }
  | { done: true; cut?: string }
  | { error: string; blockedReason?: AskBrainBlockedReason; needsSetup?: boolean }

/** The id is the one that the page sent with the question, so that answers which arrive together are kept apart. */
export type AskBrainStreamEvent = AskBrainStreamChunk & { requestId: string }
