import type { AskBrainTurn } from '#shared/channels/ask-brain.ts'
import { estimateTokens } from '../providers/index.ts'
import type { EarlierAnswer } from '../retrieval/index.ts'

const ASK_BRAIN_HISTORY_BUDGET = 32_000

const textOf = (turns: readonly AskBrainTurn[]) => turns.map(({ content }) => content).join('')

/** The latest turns that fit, beginning with a question. */
export function trimChatHistory(history: readonly AskBrainTurn[], mostTokens = Infinity): readonly AskBrainTurn[] {
  const fits = (text: string) => text.length <= ASK_BRAIN_HISTORY_BUDGET && estimateTokens(text) <= mostTokens
  let kept = history
  while (kept.length >= 2 && !fits(textOf(kept))) kept = kept.slice(2)
  return kept !== history && kept[0]?.role === 'assistant' ? kept.slice(1) : kept
}

export function findEarlierAnswer(history: readonly AskBrainTurn[]): EarlierAnswer | undefined {
  const answer = history.findLast(({ role }) => role === 'assistant')
  const question = answer && history.slice(0, history.indexOf(answer)).findLast(({ role }) => role === 'user')
  return question && { question: question.content, notePaths: answer.notePaths ?? [] }
}
