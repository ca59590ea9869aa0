import type { AskBrainTurn } from '#shared/channels/ask-brain.ts'

const ASK_BRAIN_HISTORY_BUDGET = 32_000

const lengthOf = (turns: readonly AskBrainTurn[]) => turns.reduce((sum, { content }) => sum + content.length, 0)

/** The latest turns that fit, beginning with a question. */
export function trimChatHistory(history: readonly AskBrainTurn[]): readonly AskBrainTurn[] {
  let kept = history
  while (lengthOf(kept) > ASK_BRAIN_HISTORY_BUDGET && kept.length >= 2) kept = kept.slice(2)
  return kept !== history && kept[0]?.role === 'assistant' ? kept.slice(1) : kept
}
