import type {
  AskBrainBlockedReason,
  AskBrainResult,
  AskBrainStreamChunk,
  AskBrainTurn,
} from '#shared/channels/ask-brain.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { SETTINGS_BY_KEY } from '#shared/settings/index.ts'
import type { Page } from '../../channels/index.ts'
import { syncServiceOrigin } from '../../blob-sync/service-origin.ts'
import { REMOVED_ANSWER } from '../../database/index.ts'
import { findMissingSetup, forwardAITelemetry, type AIUsage, type GetAIConfig } from '../configuration/index.ts'
import type { Context } from '../context.ts'
import type { EndableRequests } from '../endable-requests.ts'
import { createProtectedCheck, PROTECTED_NOTE_REFUSED } from '../protected-notes.ts'
import { isLocalModel, type AIConfig } from '../providers/index.ts'
import {
  createRetrieval,
  normalizeAskBrainScope,
  type NormalizedScope,
  type RetrievedNote,
} from '../retrieval/index.ts'
import { askBrainStreamGen, type AskBrainTools } from './answer-stream.ts'
import { findEarlierAnswer } from './chat-history.ts'
import type { CalendarContext } from './context-message.ts'
import { measureLocalRoom, takeNotes } from './local-model.ts'

const DEFAULT_LIMIT = SETTINGS_BY_KEY.get('ai.maxContextNotes')!.default
const FAILED = 'An error occurred while processing your question.'

const MISSING_SETUP: Record<
  NonNullable<ReturnType<typeof findMissingSetup>>,
  { blocked_reason: AskBrainBlockedReason; answer: string }
> = {
  'no-session': {
    blocked_reason: 'no_session',
    answer: 'Sign in to Yorv Sync (Settings > Sync) to use Managed AI.',
  },
  'no-api-key': {
    blocked_reason: 'no_api_key',
    answer: `Ask Brain needs AI setup. Add an API key for your provider in Settings > AI${
      syncServiceOrigin() ? ', or enable Yorv Managed AI' : ''
    }.`,
  },
  'no-ollama-model': {
    blocked_reason: 'no_ollama_model',
    answer: 'Please select an Ollama model in Settings to use Ask Brain.',
  },
}

export interface AskBrainGiven extends Pick<Context, 'channels' | 'getSetting' | 'getVaultPath' | 'indexing'> {
  getAIConfig: GetAIConfig
  usage: AIUsage
  runEndable: EndableRequests
  tools: AskBrainTools
  /** Null without a snapshot of today. */
  readCalendar(question: string): Promise<CalendarContext | null>
}

export function registerAskBrainIpc(given: AskBrainGiven): void {
  const { channels, getSetting, getVaultPath, getAIConfig, usage, runEndable, tools, readCalendar } = given
  const { retrieveAskBrainNotes, enrichAskBrainNotes, takeBestPieces } = createRetrieval(given)

  /** The notes that go with a question, and how much there may be to read in all. */
  async function findNotes(
    config: AIConfig,
    question: string,
    scope: NormalizedScope,
    history: readonly AskBrainTurn[],
  ): Promise<{ notes: RetrievedNote[]; mostTokens?: number }> {
    const limit = getSetting('ai.maxContextNotes')
    const before = findEarlierAnswer(history)
    const found = await retrieveAskBrainNotes(question, limit, scope, before)
    const subject = before ? `${before.question}\n${question}` : question
    if (!isLocalModel(config)) return { notes: await enrichAskBrainNotes(subject, found) }
    const room = await measureLocalRoom(config, {
      count: found.length,
      isCountSet: limit !== DEFAULT_LIMIT,
      areChosen: scope.mode === 'notes',
    })
    const pieces =
      room.pieces > 0 &&
      (await takeBestPieces(subject, found, room.pieces).catch((error) =>
        console.error('[Ask Brain] Could not choose pieces of the notes:', error),
      ))
    if (pieces) return { notes: pieces, mostTokens: room.request }
    const notes = takeNotes(await enrichAskBrainNotes(subject, found, room.excerpt), room.notes)
    return { notes, mostTokens: room.request }
  }

  /** The whole answer, whose pieces `send` gets as they come. */
  async function answer(
    config: AIConfig,
    page: Page,
    send: (chunk: AskBrainStreamChunk) => void,
    question: string,
    givenScope: unknown,
    history: AskBrainTurn[],
  ): Promise<AskBrainResult> {
    const missing = findMissingSetup(config)
    if (missing) {
      const refusal = MISSING_SETUP[missing]
      send({ error: refusal.answer })
      return { ...refusal, sources: [], provider: config.useManagedAI ? 'managed' : config.provider }
    }

    const vault = getVaultPath()
    const scope = normalizeAskBrainScope(givenScope)
    const { notes, mostTokens } = await findNotes(config, question, scope, history)
    if (notes.length === 0 && scope.notePaths?.some(isLockedFilePath)) {
      send({ error: PROTECTED_NOTE_REFUSED })
      return { answer: '', sources: [], error: PROTECTED_NOTE_REFUSED }
    }
    const isAboutNotes = scope.mode === 'notes'
    const chunks = askBrainStreamGen({
      question,
      config,
      notes,
      history,
      calendar: isAboutNotes ? null : await readCalendar(question),
      tools: isAboutNotes ? null : tools,
      sink: forwardAITelemetry(page),
      mostTokens,
    })
    const result: AskBrainResult = { answer: '', sources: [] }
    for await (const chunk of chunks) {
      if ('deltaText' in chunk) result.answer += chunk.deltaText
      else if ('sources' in chunk) result.sources = chunk.sources
      else if ('error' in chunk) {
        result.error = chunk.error
        if (chunk.blockedReason) result.blocked_reason = chunk.blockedReason
        if (chunk.needsSetup) result.needsSetup = true
      } else if ('done' in chunk && chunk.cut) result.cut = chunk.cut
      send(chunk)
    }
    // Such an answer is not to be stored, and the deletion of those that were is over.
    if (vault && result.sources.some(({ path }) => path && createProtectedCheck(vault).isProtected(path)))
      return { answer: '', sources: [], error: REMOVED_ANSWER }
    if (result.sources.length > 0 && !result.error) await usage.countAIUse(page, config, 'ask_brain')
    return result
  }

  channels.handle('ask-brain-stream', async (page, question, scope, history, requestId) => {
    const send = (chunk: AskBrainStreamChunk) => page.send('ai:stream-chunk', { ...chunk, requestId })
    try {
      return await runEndable(page, requestId, await getAIConfig(), (config) =>
        answer(config, page, send, question, scope, history),
      )
    } catch (error) {
      console.error('[Main] Ask Brain stream error:', error)
      send({ error: FAILED })
      return { answer: '', sources: [], error: FAILED }
    }
  })
}
