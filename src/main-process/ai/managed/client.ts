import { ManagedAIError } from '../providers/ai-error.ts'
import { readStreamText } from '../providers/stream-text.ts'
import type {
  AIConfig,
  AIRequestFeature,
  AIStreamEvent,
  AIToolDefinition,
  ChatCompletion,
  ChatRequest,
  ChatTurn,
  TokenUsage,
  ToolCallResult,
} from '../providers/types.ts'
import { managedHttpError, sendManagedRequest } from './request.ts'

interface Answer {
  text?: unknown
  tool_call?: { name: string; arguments: Record<string, unknown> }
  usage?: TokenUsage
  meta?: { warning?: unknown }
}

interface StreamPayload {
  error?: string
  deltaText?: string
  final?: { usage: TokenUsage }
  meta?: { warning?: unknown }
}

const requestBody = (
  { model }: AIConfig,
  { feature, systemPrompt, turns, jsonMode }: ChatRequest,
  tools?: AIToolDefinition[],
) => ({
  feature,
  messages: [{ role: 'system', content: systemPrompt }, ...turns.map(({ role, content }) => ({ role, content }))],
  model,
  response_format: jsonMode ? 'json' : 'text',
  tools: tools?.map(({ name, description, inputSchema }) => ({ name, description, input_schema: inputSchema })),
})

const malformed = () =>
  new ManagedAIError('Managed AI: malformed response body', { errorType: 'parse', transient: false })

const readUsage = ({ usage }: Answer): TokenUsage => ({
  inputTokens: usage?.inputTokens,
  outputTokens: usage?.outputTokens,
})

async function ask(config: AIConfig, request: ChatRequest, tools?: AIToolDefinition[]): Promise<Answer> {
  const response = await sendManagedRequest(config, '/v1/ai/chat', { body: requestBody(config, request, tools) })
  if (!response.ok) throw await managedHttpError(response)
  const answer = (await response.json().catch(() => null)) as Answer | null
  if (answer === null || typeof answer !== 'object') throw malformed()
  return answer
}

export async function managedChatCompletion(config: AIConfig, request: ChatRequest): Promise<ChatCompletion> {
  const answer = await ask(config, request)
  if (typeof answer.text !== 'string') throw malformed()
  const completion: ChatCompletion = { text: answer.text, usage: readUsage(answer) }
  if (answer.meta?.warning === 'global_cap_80') completion.warning = 'global_cap_80'
  return completion
}

export async function managedToolCall(
  config: AIConfig,
  feature: AIRequestFeature,
  systemPrompt: string,
  turns: ChatTurn[],
  tools: AIToolDefinition[],
): Promise<ToolCallResult> {
  if (turns.length === 0) throw new Error('managedToolCall: at least one turn required')
  const answer = await ask(config, { feature, systemPrompt, turns }, tools)
  const usage = readUsage(answer)
  if (!answer.tool_call) return { type: 'text', text: typeof answer.text === 'string' ? answer.text : '', usage }
  const { name, arguments: given } = answer.tool_call
  return { type: 'tool_call', call: { name, arguments: given }, usage }
}

function* readPayload(payload: StreamPayload): Generator<AIStreamEvent> {
  if (payload.error)
    throw new ManagedAIError(`Managed AI: ${payload.error} (mid-stream)`, {
      errorType: 'network',
      transient: true,
      code: payload.error,
    })
  if (payload.deltaText) yield { deltaText: payload.deltaText }
  if (payload.final) yield { final: { usage: payload.final.usage } }
  if (payload.meta?.warning === 'global_cap_80') yield { warning: 'global_cap_80' }
}

export async function* managedChatStream(
  config: AIConfig,
  feature: AIRequestFeature,
  systemPrompt: string,
  turns: ChatTurn[],
  signal?: AbortSignal,
): AsyncGenerator<AIStreamEvent> {
  if (turns.length === 0) throw new Error('managedChatStream: at least one turn required')
  const response = await sendManagedRequest(config, '/v1/ai/chat/stream', {
    body: requestBody(config, { feature, systemPrompt, turns }),
    headers: { Accept: 'text/event-stream' },
    signal,
  })
  if (!response.ok) throw await managedHttpError(response)
  if (!response.body)
    throw new ManagedAIError('Managed AI: stream response has no body', { errorType: 'network', transient: true })
  for await (const event of readStreamText(response.body, '\n\n')) {
    const line = event.split('\n').find((candidate) => candidate.startsWith('data:'))
    const data = line?.slice('data:'.length).trim()
    if (!data) continue
    let payload: StreamPayload
    try {
      payload = JSON.parse(data)
    } catch (error) {
      console.warn('[aiService] malformed SSE chunk, skipping', error)
      continue
    }
    yield* readPayload(payload)
  }
}
