import type { AIProvider } from '#shared/settings/index.ts'
import { anthropicAdapter } from './anthropic.ts'
import { geminiAdapter } from './gemini.ts'
import { ollamaAdapter } from './ollama.ts'
import { openaiAdapter } from './openai.ts'
import type {
  AIConfig,
  AIStreamEvent,
  AIToolDefinition,
  ChatCompletion,
  ChatTurn,
  ProviderAdapter,
  ToolCallResult,
} from './types.ts'

const adapters: Record<AIProvider, ProviderAdapter> = {
  gemini: geminiAdapter,
  openai: openaiAdapter,
  anthropic: anthropicAdapter,
  ollama: ollamaAdapter,
}

function adapterFor({ provider }: AIConfig, turns: ChatTurn[], caller: string): ProviderAdapter {
  if (turns.length === 0) throw new Error(`${caller}: at least one turn required`)
  if (!Object.hasOwn(adapters, provider)) throw new Error(`Unknown AI provider: ${provider}`)
  return adapters[provider]
}

/** With the user's own key, or their own Ollama. */
export const byokChatCompletion = async (
  config: AIConfig,
  systemPrompt: string,
  turns: ChatTurn[],
  jsonMode = false,
): Promise<ChatCompletion> =>
  adapterFor(config, turns, 'byokChatCompletion').chat(config, systemPrompt, turns, jsonMode)

export async function* byokChatStream(
  config: AIConfig,
  systemPrompt: string,
  turns: ChatTurn[],
  signal?: AbortSignal,
): AsyncGenerator<AIStreamEvent> {
  yield* adapterFor(config, turns, 'byokChatStream').stream(config, systemPrompt, turns, signal)
}

export const byokToolCall = async (
  config: AIConfig,
  systemPrompt: string,
  turns: ChatTurn[],
  tools: AIToolDefinition[],
): Promise<ToolCallResult> => adapterFor(config, turns, 'byokToolCall').callTool(config, systemPrompt, turns, tools)
