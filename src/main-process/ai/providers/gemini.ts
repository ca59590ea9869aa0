import type { GenerateContentParameters, GenerateContentResponse, GoogleGenAI, Schema } from '@google/genai'
import { serviceAddresses } from '../../service-addresses.ts'
import { toAnswerEnd, type CutReason } from './ai-error.ts'
import { fetchWithOnly } from './fetch-with-only.ts'
import { hasInputs } from './tool-names.ts'
import type { AIConfig, AIToolDefinition, AnswerEnd, ChatTurn, ProviderAdapter } from './types.ts'

async function createClient({ apiKey }: AIConfig): Promise<GoogleGenAI> {
  const { GoogleGenAI: Client } = await import('@google/genai')
  return new Client({
    apiKey,
    // Otherwise a variable of the environment decides.
    vertexai: false,
    httpOptions: { baseUrl: serviceAddresses().gemini, fetch: fetchWithOnly({ 'x-goog-api-key': apiKey }) },
  })
}

const contents = (turns: ChatTurn[]) =>
  turns.map(({ role, content }) => ({ role: role === 'assistant' ? 'model' : 'user', parts: [{ text: content }] }))

/** A single turn goes out as one text with the system prompt. */
function request({ model }: AIConfig, systemPrompt: string, turns: ChatTurn[]): GenerateContentParameters {
  if (turns.length === 1) return { model, contents: `${systemPrompt}\n\n${turns[0]!.content}` }
  return { model, contents: contents(turns), config: { systemInstruction: systemPrompt } }
}

const CUTS: Record<string, CutReason> = {
  MAX_TOKENS: 'length',
  SAFETY: 'blocked',
  RECITATION: 'blocked',
  LANGUAGE: 'blocked',
  BLOCKLIST: 'blocked',
  PROHIBITED_CONTENT: 'blocked',
  SPII: 'blocked',
  MALFORMED_FUNCTION_CALL: 'failure',
  OTHER: 'failure',
}

/** The client throws nothing when an answer was blocked: it is just empty, or ends early. */
const readEnd = ({ usageMetadata, promptFeedback, candidates }: GenerateContentResponse): AnswerEnd =>
  toAnswerEnd(
    { inputTokens: usageMetadata?.promptTokenCount, outputTokens: usageMetadata?.candidatesTokenCount },
    promptFeedback?.blockReason ? 'blocked' : CUTS[candidates?.[0]?.finishReason ?? ''],
  )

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
    return { text: answer.text ?? '', ...readEnd(answer) }
  },

  async *stream(config, systemPrompt, turns, signal) {
    const client = await createClient(config)
    const { config: options, ...rest } = request(config, systemPrompt, turns)
    const chunks = await client.models.generateContentStream({ ...rest, config: { ...options, abortSignal: signal } })
    for await (const chunk of chunks) {
      yield { deltaText: chunk.text ?? '' }
      if (chunk.promptFeedback?.blockReason || chunk.candidates?.[0]?.finishReason) yield { final: readEnd(chunk) }
    }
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
    const end = readEnd(answer)
    const call = answer.functionCalls?.[0]
    if (!call) return { type: 'text', text: answer.text ?? '', ...end }
    if (end.cut) throw end.cut
    return { type: 'tool_call', call: { name: call.name ?? '', arguments: call.args ?? {} }, usage: end.usage }
  },
}
