import type Anthropic from '@anthropic-ai/sdk'
import { fetchService } from '../../fetch-service.ts'
import { BlockedAnswerError, describeErrorClasses } from './ai-error.ts'
import { fromVendorToolName, toVendorToolName } from './tool-names.ts'
import type { AIConfig, ChatTurn, ProviderAdapter, TokenUsage } from './types.ts'

/** Enough for the longest note that can be formatted; the client refuses much more without a stream. */
const MAX_OUTPUT_TOKENS = 16_000

async function createClient({ apiKey }: AIConfig): Promise<Anthropic> {
  const { default: Client, APIConnectionError, UnprocessableEntityError } = await import('@anthropic-ai/sdk')
  describeErrorClasses({ network: [APIConnectionError], parse: [UnprocessableEntityError] })
  return new Client({ apiKey, maxRetries: 0, fetch: fetchService })
}

const request = ({ model }: AIConfig, system: string, turns: ChatTurn[]) => ({
  model,
  system,
  messages: turns.map(({ role, content }) => ({ role, content })),
  max_tokens: MAX_OUTPUT_TOKENS,
})

const readUsage = ({ usage }: Anthropic.Message): TokenUsage => ({
  inputTokens: usage?.input_tokens,
  outputTokens: usage?.output_tokens,
})

function refuseRefusal({ stop_reason }: Anthropic.Message): void {
  if (stop_reason === 'refusal') throw new BlockedAnswerError('refusal')
}

const readText = ({ content }: Anthropic.Message): string => content.find((block) => block.type === 'text')?.text ?? ''

export const anthropicAdapter: ProviderAdapter = {
  async chat(config, systemPrompt, turns, jsonMode) {
    const client = await createClient(config)
    const system = jsonMode ? `${systemPrompt}\n\nAnswer with the JSON object alone.` : systemPrompt
    const message = await client.messages.create(request(config, system, turns))
    refuseRefusal(message)
    return { text: readText(message), usage: readUsage(message) }
  },

  async *stream(config, systemPrompt, turns) {
    const client = await createClient(config)
    const stream = client.messages.stream(request(config, systemPrompt, turns))
    for await (const event of stream) {
      if (event.type === 'content_block_delta' && event.delta.type === 'text_delta')
        yield { deltaText: event.delta.text }
    }
    const message = await stream.finalMessage()
    refuseRefusal(message)
    yield { final: { usage: readUsage(message) } }
  },

  async callTool(config, systemPrompt, turns, tools) {
    const client = await createClient(config)
    const message = await client.messages.create({
      ...request(config, systemPrompt, turns),
      tools: tools.map(({ name, description, inputSchema }) => ({
        name: toVendorToolName(name),
        description,
        input_schema: inputSchema,
      })),
    })
    refuseRefusal(message)
    const usage = readUsage(message)
    const call = message.content.find((block) => block.type === 'tool_use')
    if (!call) return { type: 'text', text: readText(message), usage }
    const given = (call.input ?? {}) as Record<string, unknown>
    return { type: 'tool_call', call: { name: fromVendorToolName(call.name, tools), arguments: given }, usage }
  },
}
