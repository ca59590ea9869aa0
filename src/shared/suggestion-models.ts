import type { SuggestionTier } from './channels/local-models.ts'

/** The models that write on from where the user stopped; the first is the default. */
export const SUGGESTION_MODELS = {
  mini: { label: 'Mini', telemetryId: 'qwen3.5-0.8b-base-q6-k', sizeBytes: 629_744_512 },
  standard: { label: 'Standard', telemetryId: 'qwen3.5-2b-base-q4-k-m', sizeBytes: 1_274_397_056 },
} as const satisfies Record<SuggestionTier, object>
