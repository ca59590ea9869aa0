import type { AIProvider } from '#shared/settings/index.ts'
import type { AITelemetrySink } from '../configuration/telemetry.ts'

/** What every call of a model takes. Made anew by `getAIConfig` for each request. Never leaves the main process. */
export interface AIConfig {
  provider: AIProvider
  /** Empty for Ollama. */
  apiKey: string
  model: string
  /** Only for Ollama. */
  ollamaUrl?: string
  /** Every call goes to the managed service, whatever the provider. */
  useManagedAI: boolean
  /** The session of the signed-in account, needed only for managed AI. */
  sessionToken?: string
  managedBaseUrl?: string
  /** Aborts a request to Ollama when nobody waits for its answer any more. */
  ended?: AbortSignal
}

export interface ChatTurn {
  role: 'user' | 'assistant'
  content: string
}

/** Each is missing when the provider does not tell. */
export interface TokenUsage {
  inputTokens?: number
  outputTokens?: number
}

/** The managed service has nearly used up what it may spend for all users. */
export type ManagedWarning = 'global_cap_80'

/** Under which the managed service counts a request. */
export type AIRequestFeature = 'ask_brain' | 'autotag' | 'summarize' | 'voice_insights'

export interface ChatRequest {
  feature: AIRequestFeature
  systemPrompt: string
  /** At least one. */
  turns: ChatTurn[]
  /** Asks for an answer in JSON. */
  jsonMode?: boolean
  onTelemetry?: AITelemetrySink
}

/** How an answer ended. */
export interface AnswerEnd {
  usage: TokenUsage
  /** Why there is no more of it, if it is incomplete. What came may still be of use. */
  cut?: unknown
}

export interface ChatCompletion extends AnswerEnd {
  text: string
  warning?: ManagedWarning
}

/** Pieces of the answer, empty while the model thinks, and one `final` after the last. Without it, the answer is cut. */
export type AIStreamEvent = { deltaText: string } | { final: AnswerEnd } | { warning: ManagedWarning }

export interface AIToolDefinition {
  /** The connector's id, a dot and the action. */
  name: string
  description: string
  /** A JSON schema. */
  inputSchema: {
    type: 'object'
    properties: Record<string, { type: string; description?: string }>
    required?: string[]
  }
}

/** The first tool that the model chose, or its answer in words. */
export type ToolCallResult =
  | { type: 'tool_call'; call: { name: string; arguments: Record<string, unknown> }; usage: TokenUsage }
  | ({ type: 'text'; text: string } & AnswerEnd)

/** Talks to one provider. It passes on the errors of the provider's client; `classifyAIError` sorts them. */
export interface ProviderAdapter {
  chat(config: AIConfig, systemPrompt: string, turns: ChatTurn[], jsonMode: boolean): Promise<ChatCompletion>
  stream(config: AIConfig, systemPrompt: string, turns: ChatTurn[], signal?: AbortSignal): AsyncIterable<AIStreamEvent>
  callTool(
    config: AIConfig,
    systemPrompt: string,
    turns: ChatTurn[],
    tools: AIToolDefinition[],
  ): Promise<ToolCallResult>
}
