import type OpenAI from 'openai'
import { fetchService } from '../../fetch-service.ts'
import { BlockedAnswerError, describeErrorClasses } from './ai-error.ts'
import { fromVendorToolName, hasInputs, toVendorToolName } from './tool-names.ts'
import type { AIConfig, ChatTurn, ProviderAdapter, TokenUsage } from './types.ts'

async function createClient({ apiKey }: AIConfig): Promise<OpenAI> {
  const { default: Client, APIConnectionError, UnprocessableEntityError } = await import('openai')
  describeErrorClasses({ network: [APIConnectionError], parse: [UnprocessableEntityError] })
  return new Client({ apiKey, maxRetries: 0, fetch: fetchService })
}

const messages = (systemPrompt: string, turns: ChatTurn[]) => [
  { role: 'system' as const, content: systemPrompt },
  ...turns.map(({ role, content }) => ({ role, content })),
]

const readUsage = (usage?: OpenAI.CompletionUsage | null): TokenUsage => ({
  inputTokens: usage?.prompt_tokens,
  outputTokens: usage?.completion_tokens,
})

function refuseFiltered(choice?: { finish_reason: string | null }): void {
  if (choice?.finish_reason === 'content_filter') throw new BlockedAnswerError('content_filter')
}

export const openaiAdapter: ProviderAdapter = {
  async chat(config, systemPrompt, turns, jsonMode) {
    const client = await createClient(config)
    const { choices, usage } = await client.chat.completions.create({
      model: config.model,
      messages: messages(systemPrompt, turns),
      ...(jsonMode ? { response_format: { type: 'json_object' } } : {}),
    })
    refuseFiltered(choices[0])
    return { text: choices[0]?.message.content ?? '', usage: readUsage(usage) }
  },

  async *stream(config, systemPrompt, turns) {
    const client = await createClient(config)
    const chunks = await client.chat.completions.create({
      model: config.model,
      messages: messages(systemPrompt, turns),
      stream: true,
      stream_options: { include_usage: true },
    })
    for await (const { choices, usage } of chunks) {
      const deltaText = choices[0]?.delta.content
      if (deltaText) yield { deltaText }
      refuseFiltered(choices[0])
      if (usage) yield { final: { usage: readUsage(usage) } }
    }
  },

  async callTool(config, systemPrompt, turns, tools) {
    const client = await createClient(config)
    const answer = await client.chat.completions.create({
      model: config.model,
      messages: messages(systemPrompt, turns),
      tools: tools.map((tool) => ({
        type: 'function',
        function: {
          name: toVendorToolName(tool.name),
          description: tool.description,
          ...(hasInputs(tool) ? { parameters: { ...tool.inputSchema } } : {}),
        },
      })),
    })
    const usage = readUsage(answer.usage)
    refuseFiltered(answer.choices[0])
    const message = answer.choices[0]?.message
    const call = message?.tool_calls?.find(({ type }) => type === 'function')
    if (call?.type !== 'function') return { type: 'text', text: message?.content ?? '', usage }
    const name = fromVendorToolName(call.function.name, tools)
    return { type: 'tool_call', call: { name, arguments: JSON.parse(call.function.arguments) }, usage }
  },
}
