import type { Page } from '../../channels/index.ts'
import type { AIErrorType } from '../providers/ai-error.ts'

export type AITelemetryFeature =
  | 'ask_brain'
  | 'autotag'
  | 'summarize'
  | 'format'
  | 'selection_transform'
  | 'voice_insights'

interface AICall {
  feature: AITelemetryFeature
  /** "managed" with managed AI. */
  provider: string
  model: string
  /** From the start of the call, without the work before it. */
  latencyMs: number
}

export type AITelemetryEvent =
  | (AICall & { kind: 'completed'; inputTokens?: number; outputTokens?: number })
  | (AICall & { kind: 'failed'; errorType: AIErrorType })
  | { kind: 'global_cap_warning' }

export type AITelemetrySink = (event: AITelemetryEvent) => void

function describe(event: AITelemetryEvent): { eventName: string; properties: Record<string, unknown> } {
  if (event.kind === 'global_cap_warning') return { eventName: 'ai_global_cap_warning', properties: {} }
  const { feature, kind, provider, model, latencyMs } = event
  const properties: Record<string, unknown> = { provider, model, latency_ms: latencyMs }
  if (event.kind === 'failed') properties.error_type = event.errorType
  else {
    if (typeof event.inputTokens === 'number') properties.input_tokens = event.inputTokens
    if (typeof event.outputTokens === 'number') properties.output_tokens = event.outputTokens
  }
  return { eventName: `ai_${feature}_${kind}`, properties }
}

/** Reports to the calling window how its AI calls went; whether more is made of it, the user has decided there. */
export const forwardAITelemetry =
  (page: Page): AITelemetrySink =>
  (event) => {
    if (!page.alive) return
    try {
      page.send('ai:telemetry', describe(event))
    } catch (error) {
      console.error('[AI Telemetry] Forwarder failed:', error)
    }
  }
