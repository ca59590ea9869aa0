import {
  chatTitleOf,
  type AskBrainController,
  type AskBrainMessage,
  type AskBrainResult,
  type AskBrainScope,
} from '#core/ask-brain/index.ts'
import { createStore } from 'zustand/vanilla'
import { askScopeKey } from './ask-scope.ts'

export interface RightBarAskMessage extends AskBrainMessage {
  /** The answer is still coming. */
  streaming?: boolean
  /** Nobody can answer before that is done. */
  setupAction?: 'ai_settings'
  /** The content says what went wrong. */
  error?: boolean
}

export interface AskedScope {
  scope: AskBrainScope
  /** Stored with a chat that begins here. */
  folder: string | null
}

interface ConversationState {
  messages: readonly RightBarAskMessage[]
  isLoading: boolean
  error: string | null
}

export interface ConversationOptions {
  brain: AskBrainController
  getChatId(): string | null
  setChatId(id: string | null): void
}

const MOST_SOURCES = 5

function reportBlocked(brain: AskBrainController, { blocked_reason: reason, provider }: AskBrainResult): void {
  if (reason === 'no_api_key') brain.blockedNoKey(provider ?? 'unknown')
  else if (reason === 'no_ollama_model') brain.blockedNoModel(provider ?? 'ollama')
  else if (reason === 'subscription_required') brain.blockedSubscriptionRequired()
  else if (reason === 'quota_exceeded') brain.blockedQuotaExceeded()
  else if (reason === 'service_at_capacity') brain.blockedServiceAtCapacity()
}

const needsAiSetup = (reason: string | undefined) => reason === 'no_api_key' || reason === 'no_session'

/** What is said to the assistant beside a note. The chat itself is shared with the assistant's own page. */
export function createConversation({ brain, getChatId, setChatId }: ConversationOptions) {
  const store = createStore<ConversationState>(() => ({ messages: [], isLoading: false, error: null }))
  /** A new chat ends the one before on screen; its answer is still stored. */
  let current = {}
  let lastScope: string | null = null
  let historyStart = 0

  /** Changes nothing when the message is no longer on screen. */
  function replace(old: RightBarAskMessage, next: RightBarAskMessage): RightBarAskMessage {
    store.setState(({ messages }) => ({ messages: messages.map((message) => (message === old ? next : message)) }))
    return next
  }

  async function answer(
    question: string,
    scope: AskBrainScope,
    history: RightBarAskMessage[],
    chatId: string,
    onText: (text: string) => void,
  ) {
    const turns = history.map(({ role, content }) => ({ role, content }))
    const result = await brain.stream(question, scope, turns, (chunk) => {
      if ('deltaText' in chunk) onText(chunk.deltaText)
    })
    reportBlocked(brain, result)
    const setup = needsAiSetup(result.blocked_reason) && { setupAction: 'ai_settings' as const }
    if (result.error) return { role: 'assistant' as const, content: result.error, error: true, ...setup }
    const stored = await brain.addMessage(
      chatId,
      'assistant',
      result.answer,
      (result.sources ?? []).slice(0, MOST_SOURCES),
    )
    return { ...stored, ...setup }
  }

  return {
    store,

    async load(): Promise<void> {
      const conversation = current
      try {
        const { activeChatId, chats, messages } = await brain.loadSession(getChatId(), 20)
        // Whoever asked meanwhile has begun a conversation already.
        if (conversation !== current || store.getState().messages.length) return
        if (activeChatId && activeChatId !== getChatId()) setChatId(activeChatId)
        const folder = chats.find(({ id }) => id === activeChatId)?.folder_scope
        lastScope = folder ? `folder:${folder}` : activeChatId ? 'global' : null
        historyStart = 0
        store.setState({ messages })
      } catch (error) {
        console.error('[rightBarAsk] failed to load session', error)
        if (conversation === current) store.setState({ error: 'Could not load Ask Brain.' })
      }
    },

    startNew(): void {
      brain.startChat()
      current = {}
      lastScope = null
      historyStart = 0
      setChatId(null)
      store.setState({ messages: [], isLoading: false, error: null })
    },

    clearError: () => store.setState({ error: null }),

    /** The scope is worked out only now, since it may need the links of the whole vault. */
    async ask(text: string, scoped: boolean, getScope: () => Promise<AskedScope>): Promise<void> {
      const question = text.trim()
      if (!question || store.getState().isLoading) return
      const conversation = current
      let asked: RightBarAskMessage = { role: 'user', content: question }
      let waiting: RightBarAskMessage = { role: 'assistant', content: '', streaming: true }
      const earlier = store.getState().messages
      store.setState({ messages: [...earlier, asked, waiting], isLoading: true, error: null })
      const finish = (final: RightBarAskMessage) => {
        if (conversation === current) replace(waiting, final)
      }
      brain.queryTelemetry({ scoped, regenerate: false })
      try {
        const { scope, folder } = await getScope()
        const key = askScopeKey(scope)
        const start = key === lastScope ? historyStart : earlier.length
        const history = earlier.slice(start).filter(({ id }) => id !== undefined)
        let chatId = conversation === current ? getChatId() : null
        if (!chatId) {
          chatId = (await brain.createChat(chatTitleOf(question), folder)).id
          if (conversation === current) setChatId(chatId)
        }
        const stored = await brain.addMessage(chatId, 'user', question)
        asked = replace(asked, { ...asked, id: stored.id })
        const append = (text: string) => (waiting = replace(waiting, { ...waiting, content: waiting.content + text }))
        finish(await answer(question, scope, history, chatId, append))
        if (conversation === current) [lastScope, historyStart] = [key, start]
      } catch (error) {
        console.error('[rightBarAsk] query failed', error)
        if (conversation === current) store.setState({ error: 'Ask Brain hit an error. Try again.' })
        finish({ role: 'assistant', content: 'Sorry, an error occurred. Please try again.', error: true })
      } finally {
        if (conversation === current) store.setState({ isLoading: false })
      }
    },
  }
}

export type Conversation = ReturnType<typeof createConversation>
