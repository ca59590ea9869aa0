import type { GenerateContentParameters, GenerateContentResponse, GoogleGenAI, Schema } from '@google/genai'
import { fetchService } from '../../fetch-service.ts'
import { BlockedAnswerError } from './ai-error.ts'
import { hasInputs } from './tool-names.ts'
import type { AIConfig, AIToolDefinition, ChatTurn, ProviderAdapter, TokenUsage } from './types.ts'

async function createClient({ apiKey }: AIConfig): Promise<GoogleGenAI> {
  const { GoogleGenAI: Client } = await import('@google/genai')
  // A variable of the environment could send the user's notes to another service.
  return new Client({ apiKey, vertexai: false, httpOptions: { fetch: fetchService } })
}

const contents = (turns: ChatTurn[]) =>
  turns.map(({ role, content }) => ({ role: role === 'assistant' ? 'model' : 'user', parts: [{ text: content }] }))

/** A single turn goes out as one text with the system prompt. */
function request({ model }: AIConfig, systemPrompt: string, turns: ChatTurn[]): GenerateContentParameters {
  if (turns.length === 1) return { model, contents: `${systemPrompt}\n\n${turns[0]!.content}` }
  return { model, contents: contents(turns), config: { systemInstruction: systemPrompt } }
}

const readUsage = ({ usageMetadata }: GenerateContentResponse): TokenUsage => ({
  inputTokens: usageMetadata?.promptTokenCount,
  outputTokens: usageMetadata?.candidatesTokenCount,
})

const BLOCKED = ['SAFETY', 'RECITATION', 'LANGUAGE', 'BLOCKLIST', 'PROHIBITED_CONTENT', 'SPII']

/** The client throws nothing when an answer was blocked: it is just empty, or ends early. */
function refuseBlocked({ promptFeedback, candidates }: GenerateContentResponse): void {
  const finish = candidates?.[0]?.finishReason
  const reason = promptFeedback?.blockReason ?? (finish && BLOCKED.includes(finish) ? finish : undefined)
  if (reason) throw new BlockedAnswerError(reason)
}

const TYPES = ['string', 'number', 'integer', 'boolean']

const parameters = ({ inputSchema }: AIToolDefinition): Schema => ({
  type: 'OBJECT' as Schema['type'],
  properties: Object.fromEntries(
    Object.entries(inputSchema.properties).map(([name, { type, description = '' }]) => [
      name,
      { type: (TYPES.includes(type) ? type : 'string').toUpperCase() as Schema['type'], description },
    ]),
  ),
})

export const geminiAdapter: ProviderAdapter = {
  async chat(config, systemPrompt, turns, jsonMode) {
    const client = await createClient(config)
    const { config: options, ...rest } = request(config, systemPrompt, turns)
    const answer = await client.models.generateContent({
      ...rest,
      config: { ...options, ...(jsonMode ? { responseMimeType: 'application/json' } : {}) },
    })
    refuseBlocked(answer)
    return { text: answer.text ?? '', usage: readUsage(answer) }
  },

  async *stream(config, systemPrompt, turns) {
    const client = await createClient(config)
    let usage: TokenUsage = {}
    for await (const chunk of await client.models.generateContentStream(request(config, systemPrompt, turns))) {
      if (chunk.text) yield { deltaText: chunk.text }
      refuseBlocked(chunk)
      if (chunk.usageMetadata) usage = readUsage(chunk)
    }
    yield { final: { usage } }
  },

  async callTool(config, systemPrompt, turns, tools) {
    const client = await createClient(config)
    const answer = await client.models.generateContent({
      model: config.model,
      contents: contents(turns),
      config: {
        systemInstruction: systemPrompt,
        tools: [
          {
            functionDeclarations: tools.map((tool) => ({
              name: tool.name,
              description: tool.description,
              // An object without properties is refused.
              ...(hasInputs(tool) ? { parameters: parameters(tool) } : {}),
            })),
          },
        ],
      },
    })
    refuseBlocked(answer)
    const usage = readUsage(answer)
    const call = answer.functionCalls?.[0]
    if (!call) return { type: 'text', text: answer.text ?? '', usage }
    return { type: 'tool_call', call: { name: call.name ?? '', arguments: call.args ?? {} }, usage }
  },
}
