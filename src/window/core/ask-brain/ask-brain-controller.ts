import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { trackEvent, type EventProperties } from '../telemetry/track-event.ts'
import type {
  AskBrainResult,
  AskBrainRole,
  AskBrainScope,
  AskBrainSource,
  AskBrainStreamChunk,
  AskBrainStreamEvent,
  AskBrainTurn,
} from '#shared/channels/ask-brain.ts'
import { askBrainChats, loadAskBrainSession, type AskBrainSession } from './chats.ts'

export interface AskBrainPort {
  stream?(
    question: string,
    scope: AskBrainScope | null,
    history: AskBrainTurn[],
    requestId: string,
  ): Promise<AskBrainResult>
  onStreamChunk?(listener: (event: AskBrainStreamEvent) => void): () => void
}

function bridgePort(): AskBrainPort {
  const { askBrainStream, onAskBrainStreamChunk } = findAppBridge() ?? {}
  return { stream: askBrainStream, onStreamChunk: onAskBrainStreamChunk }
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

    /** `onChunk` gets the pieces of this answer only, and none after the promise has resolved. */
    async stream(
      question: string,
      scope: AskBrainScope | null,
      history: AskBrainTurn[],
      onChunk?: (chunk: AskBrainStreamChunk) => void,
    ): Promise<AskBrainResult> {
      const { stream, onStreamChunk } = port()
      if (!stream) return UNAVAILABLE
      const requestId = crypto.randomUUID()
      const stop = onChunk && onStreamChunk?.((event) => event.requestId === requestId && onChunk(event))
      try {
        return await stream(question, scope, history, requestId)
      } finally {
        stop?.()
      }
    },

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
