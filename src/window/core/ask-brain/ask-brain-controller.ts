import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { trackEvent, type EventProperties } from '../telemetry/track-event.ts'
import {
  askBrainChats,
  loadAskBrainSession,
  type AskBrainRole,
  type AskBrainSession,
  type AskBrainSource,
} from './chats.ts'

export type AskBrainScope =
  | { mode: 'notes'; notePaths: string[] }
  | { mode: 'folder'; folderPath: string }
  | { mode: 'global' }

export interface AskBrainTurn {
  role: AskBrainRole
  content: string
}

export interface AskBrainResult {
  answer: string
  sources: AskBrainSource[]
  error?: string
  /** Why nobody was asked, as "no_api_key". */
  blocked_reason?: string
  provider?: string
}

/** One of these at a time. */
export interface AskBrainStreamChunk {
  deltaText?: string
  sources?: AskBrainSource[]
  toolCall?: { name: string; status: 'calling' | 'complete' }
  done?: boolean
  /** Takes the place of the answer. */
  error?: string
  blockedReason?: string
}

export interface AskBrainPort {
  stream?(question: string, scope: AskBrainScope | null, history: AskBrainTurn[]): Promise<AskBrainResult>
  onStreamChunk?(listener: (chunk: AskBrainStreamChunk) => void): () => void
}

function bridgePort(): AskBrainPort {
  const { askBrainStream, onAskBrainStreamChunk } = findAppBridge() ?? {}
  return {
    stream: askBrainStream && ((...asked) => askBrainStream(...asked) as Promise<AskBrainResult>),
    onStreamChunk:
      onAskBrainStreamChunk && ((listener) => onAskBrainStreamChunk((chunk) => listener(chunk as AskBrainStreamChunk))),
  }
}

const UNAVAILABLE: AskBrainResult = {
  answer: 'AI features are not available on this platform yet.',
  sources: [],
  error: 'AI unavailable',
}

export interface AskBrainControllerOptions {
  db?: RuntimeDatabase
  platform?: AskBrainPort
}

/** The one door through which screens ask the assistant and keep what was said. */
export function createAskBrainController({ db, platform }: AskBrainControllerOptions = {}) {
  const database = () => db ?? getRuntime().adapters.db
  const port = () => platform ?? getPlatformPort<AskBrainPort>('askBrain') ?? bridgePort()
  const report = (event: string, properties?: EventProperties) => void trackEvent(`ask_brain_${event}`, properties)

  return {
    loadSession: (chatId: string | null, limit?: number) => loadAskBrainSession(database(), chatId, limit),
    startChat(): AskBrainSession {
      report('new_chat')
      return { activeChatId: null, messages: [] }
    },
    createChat: (title: string, folderScope?: string | null) => askBrainChats.create(database(), title, folderScope),
    addMessage: (chatId: string, role: AskBrainRole, content: string, sources?: AskBrainSource[]) =>
      askBrainChats.addMessage(database(), chatId, role, content, sources),

    stream: async (question: string, scope: AskBrainScope | null, history: AskBrainTurn[]): Promise<AskBrainResult> =>
      port().stream?.(question, scope, history) ?? UNAVAILABLE,
    /** Chunks name no question: a listener gives them to the one answer that it waits for. */
    onStreamChunk: (listener: (chunk: AskBrainStreamChunk) => void) => port().onStreamChunk?.(listener),

    queryTelemetry: (properties: { scoped: boolean; regenerate: boolean }) => report('query', properties),
    blockedNoKey: (provider: string) => report('blocked_no_key', { provider }),
    blockedNoModel: (provider: string) => report('blocked_no_model', { provider }),
    blockedSubscriptionRequired: () => report('blocked_subscription_required'),
    blockedQuotaExceeded: () => report('blocked_quota_exceeded'),
    blockedServiceAtCapacity: () => report('blocked_service_at_capacity'),
    resultClicked: () => report('result_clicked'),
    mobileOpened: (source: string) => void trackEvent('mobile_ask_brain_opened', { source }),
    scopeSet: (folder: string) => report('scope_set', { folder }),
    scopeCleared: () => report('scope_cleared'),
  }
}

export type AskBrainController = ReturnType<typeof createAskBrainController>

export const askBrainController = createAskBrainController()
