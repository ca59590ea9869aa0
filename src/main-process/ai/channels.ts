import type { AskBrainBlockedReason } from '#shared/channels/ask-brain.ts'
import type { Context } from '../start/context.ts'

const OWN_KEYS = ['gemini', 'openai', 'anthropic']
const SETUP_REQUIRED =
  'Ask Brain needs AI setup. Add an API key for your provider in Settings > AI, or enable Yorv Managed AI.'
const NOT_AVAILABLE = 'AI services are not available in this version.'

/** Stands where the AI service will: no question and no note leaves the machine, and each caller learns why. */
export function registerAiIpc({ channels, getSetting }: Pick<Context, 'channels' | 'getSetting'>): void {
  function missing(): 'no-session' | 'no-ollama-model' | 'no-api-key' | 'ai-failed' {
    if (getSetting('ai.useManagedAI')) return 'no-session'
    const provider = getSetting('ai.provider')
    if (provider === 'ollama') return getSetting('ai.ollama.model') ? 'ai-failed' : 'no-ollama-model'
    return OWN_KEYS.includes(provider) && getSetting(`ai.${provider}.apiKey`, '') ? 'ai-failed' : 'no-api-key'
  }

  /** Callers know by themselves what to say of a set-up that lacks something. */
  function refusal() {
    const error = missing()
    return error === 'ai-failed' ? { error, message: NOT_AVAILABLE } : { error }
  }

  channels.handle('summarize-note', () => ({ summary: '', actionItems: [], keyDates: [], risks: [], ...refusal() }))
  channels.handle('refine-tags', () => ({ confirmed: [], rejected: [], additions: [], ...refusal() }))
  channels.handle('format-note', () => ({ formatted: '', ...refusal() }))
  channels.handle('transform-selection', () => ({ transformed: '', ...refusal() }))
  channels.handle('get-cached-note-summary', () => null)
  channels.handle('get-ai-quota-snapshot', () => null)
  channels.handle('ollama-list-models', () => ({ ok: false, models: [], error: NOT_AVAILABLE }))
  channels.handle('ask-brain-stream', (page, _question, _scope, _history, requestId) => {
    const reason = missing()
    const answer = reason === 'no-api-key' ? SETUP_REQUIRED : NOT_AVAILABLE
    page.send('ai:stream-chunk', { requestId, error: answer })
    if (reason === 'ai-failed') return { answer, sources: [], error: answer }
    const blocked = { 'no-session': 'no_session', 'no-ollama-model': 'no_ollama_model', 'no-api-key': 'no_api_key' }
    return { answer, sources: [], blocked_reason: blocked[reason] as AskBrainBlockedReason }
  })
}
