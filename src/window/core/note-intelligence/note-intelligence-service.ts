import type {
  FormattedNote,
  NoteSummary,
  SelectionTransformKind,
  TransformedSelection,
} from '#shared/channels/assistant.ts'
import type { AppBridge } from '#shared/channels/index.ts'
import { endableRequestId } from '../runtime/endable-request.ts'

/** What the main process can say about notes. Any member may be missing. */
export type NoteIntelligencePort = Partial<
  Pick<
    AppBridge,
    | 'getCachedNoteSummary'
    | 'summarizeNote'
    | 'formatNote'
    | 'transformSelection'
    | 'endAIRequest'
    | 'getSimilarNotes'
    | 'generateWeeklyDigest'
    | 'generateVaultInsight'
    | 'onDigestReady'
  >
>

const noSummary: NoteSummary = { summary: '', actionItems: [], keyDates: [], risks: [], error: 'unavailable' }
const notFormatted: FormattedNote = { formatted: '', error: 'unavailable' }
const notTransformed: TransformedSelection = { transformed: '', error: 'unavailable' }

/** Callers need no error handling: a member that is missing or throws gives the neutral answer. */
async function answerOr<Answer>(
  neutral: Answer,
  name: string,
  ask: () => Promise<Answer> | undefined | '',
): Promise<Answer> {
  try {
    return (await ask()) || neutral
  } catch (error) {
    console.warn(`[NoteIntelligenceService] ${name} failed`, error)
    return neutral
  }
}

const SIMILAR_NOTES_LIMIT = 8

export const NoteIntelligenceService = {
  cachedSummary: (port: NoteIntelligencePort, notePath: string, content: string) =>
    answerOr(null, 'cached summary', () => notePath && content && port.getCachedNoteSummary?.(notePath, content)),

  summarize: (port: NoteIntelligencePort, notePath: string, content: string) =>
    answerOr(noSummary, 'summarize', () => notePath && content && port.summarizeNote?.(notePath, content)),

  /** The answer is asked for until the signal is aborted; so it is for a selection. */
  format: (port: NoteIntelligencePort, notePath: string, content: string, ended?: AbortSignal) =>
    answerOr(
      notFormatted,
      'format',
      () => notePath && content && port.formatNote?.(notePath, content, endableRequestId(ended, port.endAIRequest)),
    ),

  transformSelection: (
    port: NoteIntelligencePort,
    notePath: string,
    text: string,
    kind: SelectionTransformKind,
    instruction?: string,
    ended?: AbortSignal,
  ) =>
    answerOr(
      notTransformed,
      'selection transform',
      () =>
        notePath &&
        text &&
        port.transformSelection?.(notePath, text, kind, instruction, endableRequestId(ended, port.endAIRequest)),
    ),

  similarNotes: (port: NoteIntelligencePort, notePath: string, limit = SIMILAR_NOTES_LIMIT) =>
    answerOr([], 'similar notes', () => notePath && port.getSimilarNotes?.(notePath, limit)),

  weeklyDigest: (port: NoteIntelligencePort) => answerOr(null, 'weekly digest', () => port.generateWeeklyDigest?.()),

  vaultInsight: (port: NoteIntelligencePort) => answerOr(null, 'vault insight', () => port.generateVaultInsight?.()),

  /** Returns the function that unsubscribes. */
  onDigestReady: (port: NoteIntelligencePort, callback: () => void): (() => void) =>
    port.onDigestReady?.(callback) ?? (() => {}),
}
