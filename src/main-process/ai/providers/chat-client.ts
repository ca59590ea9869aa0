import { managedChatCompletion } from '../managed/client.ts'
import { byokChatCompletion } from './byok.ts'
import { assertBreakerAllows, breakerKey, recordBreakerFailure, recordBreakerSuccess } from './circuit-breaker.ts'
import { withAIRetry } from './retry.ts'
import { withoutThinking } from './thinking.ts'
import type { AIConfig, ChatCompletion, ChatRequest } from './types.ts'

export interface AIChatClient {
  chat(request: ChatRequest): Promise<ChatCompletion>
}

/** Asks once and waits for the whole answer: for everything but the streamed answers of Ask Brain. */
export function createAIChatClient(config: AIConfig): AIChatClient {
  const key = breakerKey(config)
  async function ask(request: ChatRequest): Promise<ChatCompletion> {
    const completion = await (config.useManagedAI
      ? managedChatCompletion(config, request)
      : byokChatCompletion(config, request.systemPrompt, request.turns, request.jsonMode))
    // Half a text must not take the place of a whole one.
    if (completion.cut) throw completion.cut
    return { ...completion, text: withoutThinking(completion.text) }
  }

  return {
    async chat(request) {
      assertBreakerAllows(key)
      let completion: ChatCompletion
      try {
        completion = await withAIRetry(() => ask(request))
      } catch (error) {
        recordBreakerFailure(key, error)
        throw error
      }
      recordBreakerSuccess(key)
      if (completion.warning) request.onTelemetry?.({ kind: 'global_cap_warning' })
      return completion
    },
  }
}
