import type { SuggestionTier, WhisperTier } from '#shared/channels/local-models.ts'
import { SUGGESTION_MODELS } from '#shared/suggestion-models.ts'

export const WHISPER_TIER_CHOICES: readonly { tier: WhisperTier; label: string; size: string }[] = [
  { tier: 'tiny', label: 'Tiny', size: '~32 MB' },
  { tier: 'base', label: 'Base', size: '~57 MB' },
  { tier: 'small', label: 'Small', size: '~190 MB' },
  { tier: 'medium', label: 'Medium', size: '~480 MB' },
]

export const LOCAL_SUGGESTION_MODEL_TIERS: readonly SuggestionTier[] = ['mini', 'standard']

export const LOCAL_SUGGESTION_MODELS = {
  mini: {
    ...SUGGESTION_MODELS.mini,
    detail: 'Qwen3.5 0.8B Base, Q6 · about 0.8 GB',
    description: 'Fastest suggestions and the default for most devices.',
  },
  standard: {
    ...SUGGESTION_MODELS.standard,
    detail: 'Qwen3.5 2B Base, Q4 · about 1.4 GB',
    description: 'Better-quality suggestions with higher memory use.',
  },
} as const satisfies Record<SuggestionTier, object>
