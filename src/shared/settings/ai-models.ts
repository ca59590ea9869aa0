export type AIProvider = 'gemini' | 'openai' | 'anthropic' | 'ollama'

export const OLLAMA_DEFAULT_URL = 'http://localhost:11434'

/** The models of each provider. Ollama's server lists its own. */
export const PROVIDER_MODELS: Readonly<Record<AIProvider, readonly string[]>> = {
  gemini: ['gemini-2.0-flash', 'gemini-2.5-flash', 'gemini-2.5-pro'],
  openai: ['gpt-4o', 'gpt-4o-mini', 'o3-mini'],
  anthropic: ['claude-sonnet-4-6', 'claude-sonnet-4-5-20250929', 'claude-haiku-4-5-20251001'],
  ollama: [],
}

export const DEFAULT_MODELS: Readonly<Record<AIProvider, string>> = {
  gemini: 'gemini-2.0-flash',
  openai: 'gpt-4o',
  anthropic: 'claude-sonnet-4-6',
  ollama: '',
}
