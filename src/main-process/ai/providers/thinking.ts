import type { AIStreamEvent } from './types.ts'

const BEGIN = '<think>'

/**
 * Removes the thoughts that some models write before their answer. Users don't need them, and braces in them would be
 * taken for JSON.
 */
export const withoutThinking = (answer: string): string => answer.replace(/^\s*<think>[^]*?(?:<\/think>\s*|$)/, '')

/** Holds an answer back until it is clear that it has begun. The pieces before it are empty. */
export async function* streamWithoutThinking(events: AsyncIterable<AIStreamEvent>): AsyncGenerator<AIStreamEvent> {
  let held: string | null = ''
  for await (const event of events) {
    if (held === null) yield event
    else if ('deltaText' in event) {
      held += event.deltaText
      const answer = withoutThinking(held)
      const hasBegun = answer.trim() && !BEGIN.startsWith(answer.trim())
      yield { deltaText: hasBegun ? answer : '' }
      if (hasBegun) held = null
    } else {
      if (withoutThinking(held)) yield { deltaText: withoutThinking(held) }
      held = ''
      yield event
    }
  }
}
