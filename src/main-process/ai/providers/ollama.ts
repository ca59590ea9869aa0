import { errorText } from '#shared/result.ts'
import { OLLAMA_DEFAULT_URL } from '#shared/settings/index.ts'
import { fetchService } from '../../fetch-service.ts'
import { readStreamText } from './stream-text.ts'
import type { AIConfig, ChatTurn, ProviderAdapter, TokenUsage } from './types.ts'

interface Answer {
  message?: {
    content?: string
    tool_calls?: { function: { name: string; arguments?: Record<string, unknown> } }[]
  }
  done?: boolean
  prompt_eval_count?: number
  eval_count?: number
}

interface Options {
  stream: boolean
  format?: 'json'
  tools?: object[]
}

const addressOf = (url: string | undefined) => (url || OLLAMA_DEFAULT_URL).replace(/\/+$/, '')

/** What the server takes unless told otherwise. It drops the rest of a longer request without a word. */
const DEFAULT_CONTEXT = 4096

/** Room for the request and its answer, in few steps, as the server loads the model anew for each. */
function contextFor(characters: number, isAnswerAsLong: boolean): { options?: { num_ctx: number } } {
  const tokens = (characters / 3) * (isAnswerAsLong ? 2 : 1) + 1000
  return tokens > DEFAULT_CONTEXT ? { options: { num_ctx: 2 ** Math.ceil(Math.log2(tokens)) } } : {}
}

function send({ ollamaUrl, model }: AIConfig, systemPrompt: string, turns: ChatTurn[], more: Options) {
  const messages = [{ role: 'system', content: systemPrompt }, ...turns.map(({ role, content }) => ({ role, content }))]
  const characters = messages.reduce((sum, { content }) => sum + content.length, 0)
  return fetchService(`${addressOf(ollamaUrl)}/api/chat`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ model, messages, ...more, ...contextFor(characters, more.format === 'json') }),
  })
}

const refusal = async (response: Response) =>
  new Error(`Ollama request failed (${response.status}): ${await response.text().catch(() => '')}`)

const count = (value: unknown) => (typeof value === 'number' ? value : undefined)
const readUsage = ({ prompt_eval_count, eval_count }: Answer): TokenUsage => ({
  inputTokens: count(prompt_eval_count),
  outputTokens: count(eval_count),
})

export const ollamaAdapter: ProviderAdapter = {
  async chat(config, systemPrompt, turns, jsonMode) {
    const more = { stream: false, ...(jsonMode ? { format: 'json' as const } : {}) }
    const response = await send(config, systemPrompt, turns, more)
    if (!response.ok) throw await refusal(response)
    const answer = (await response.json()) as Answer
    return { text: answer.message?.content ?? '', usage: readUsage(answer) }
  },

  async *stream(config, systemPrompt, turns) {
    const response = await send(config, systemPrompt, turns, { stream: true })
    if (!response.ok || !response.body) throw await refusal(response)
    let usage: TokenUsage = {}
    for await (const line of readStreamText(response.body, '\n')) {
      if (!line.trim()) continue
      let answer: Answer
      try {
        answer = JSON.parse(line)
      } catch (error) {
        console.warn('[ollama] failed to parse NDJSON stream line', error)
        continue
      }
      if (answer.message?.content) yield { deltaText: answer.message.content }
      if (answer.done) usage = readUsage(answer)
    }
    yield { final: { usage } }
  },

  async callTool(config, systemPrompt, turns, tools) {
    const response = await send(config, systemPrompt, turns, {
      stream: false,
      tools: tools.map(({ name, description, inputSchema }) => ({
        type: 'function',
        function: { name, description, parameters: inputSchema },
      })),
    })
    if (!response.ok) throw new Error(`Ollama request failed (${response.status})`)
    const answer = (await response.json()) as Answer
    const usage = readUsage(answer)
    const call = answer.message?.tool_calls?.[0]?.function
    if (!call) return { type: 'text', text: answer.message?.content ?? '', usage }
    return { type: 'tool_call', call: { name: call.name, arguments: call.arguments ?? {} }, usage }
  },
}

export interface OllamaModels {
  ok: boolean
  models: string[]
  error?: string
}

/** The models that the server offers. Never throws. */
export async function listOllamaModels(url?: string): Promise<OllamaModels> {
  try {
    const response = await fetchService(`${addressOf(url)}/api/tags`, { signal: AbortSignal.timeout(5000) })
    if (!response.ok) return { ok: false, models: [], error: `HTTP ${response.status}` }
    const { models = [] } = (await response.json()) as { models?: { name?: unknown }[] }
    return { ok: true, models: models.map(({ name }) => name).filter((name) => typeof name === 'string') }
  } catch (error) {
    console.warn('[Ollama] Could not list models:', errorText(error))
    return { ok: false, models: [], error: 'Ollama could not be reached' }
  }
}
