import type { ManagedQuotaSnapshot } from '#shared/channels/assistant.ts'

export type BudgetTier = 'over' | 'warn' | 'normal'

export const WARNING_PCT = 80

export const budgetTier = (pct: number): BudgetTier => (pct >= 95 ? 'over' : pct >= WARNING_PCT ? 'warn' : 'normal')

export const formatCents = (cents: number): string =>
  cents >= 100 ? `$${(cents / 100).toFixed(2)}` : `${cents.toFixed(1)}¢`

type Features = ManagedQuotaSnapshot['by_feature']

export const QUOTA_FEATURE_LABELS: Partial<Record<keyof Features, string>> = {
  ask_brain: 'Ask Brain',
  summarize: 'Summarize',
  autotag: 'Autotag',
  transcription: 'Transcription',
}

const FEATURES = ['ask_brain', 'summarize', 'autotag', 'transcription', 'voice_insights'] as const

/** Returns the most expensive feature, or the first of several with the same cost. */
export function dearestFeature(features: Partial<Features>): keyof Features {
  const cents = (name: keyof Features) => features[name]?.cents ?? -1
  return FEATURES.reduce((most, name) => (cents(name) > cents(most) ? name : most))
}
