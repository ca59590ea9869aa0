import { CutAnswerError } from './ai-error.ts'
import type { AIStreamEvent } from './types.ts'

/** Between two pieces of an answer. */
const LONGEST_SILENCE = 60_000

/**
 * Passes a stream on, and ends its request when it goes silent after the first word: before that, a model may read and
 * think for as long as it takes. `ended` ends it, too.
 */
export async function* endWhenSilent(
  open: (signal: AbortSignal) => AsyncIterable<AIStreamEvent>,
  ended?: AbortSignal,
): AsyncGenerator<AIStreamEvent> {
  const silence = new AbortController()
  const signal = ended ? AbortSignal.any([ended, silence.signal]) : silence.signal
  let timer: NodeJS.Timeout | undefined
  let hasBegun = false
  try {
    for await (const event of open(signal)) {
      clearTimeout(timer)
      hasBegun ||= 'deltaText' in event && event.deltaText !== ''
      yield event
      if (hasBegun) timer = setTimeout(() => silence.abort(new CutAnswerError('silence')), LONGEST_SILENCE)
    }
  } catch (error) {
    throw signal.aborted ? signal.reason : error
  } finally {
    clearTimeout(timer)
  }
  // Some clients end an aborted stream without an error.
  signal.throwIfAborted()
}
