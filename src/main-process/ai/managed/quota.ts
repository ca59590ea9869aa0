import type { ManagedQuotaSnapshot } from '#shared/channels/assistant.ts'
import type { AIConfig } from '../providers/types.ts'
import { sendManagedRequest } from './request.ts'

const FEATURES = ['ask_brain', 'summarize', 'autotag', 'transcription', 'voice_insights'] as const

/** The user waits for the answer that is being counted. */
const PATIENCE = 10_000

const numberOr = <Fallback>(value: unknown, fallback: Fallback) => (typeof value === 'number' ? value : fallback)

function readSnapshot(body: Record<string, unknown> | null): ManagedQuotaSnapshot | null {
  if (typeof body?.spent_cents !== 'number') return null
  const given = (body.by_feature ?? {}) as Record<string, { count?: unknown; cents?: unknown } | null>
  const countOf = (feature: string) => {
    const { count, cents } = given[feature] ?? {}
    return typeof count === 'number' && typeof cents === 'number' ? { count, cents } : { count: 0, cents: 0 }
  }
  return {
    spent_cents: body.spent_cents,
    budget_cents: numberOr(body.budget_cents, null),
    pct: numberOr(body.pct, 0),
    by_feature: Object.fromEntries(
      FEATURES.map((feature) => [feature, countOf(feature)]),
    ) as ManagedQuotaSnapshot['by_feature'],
    period_resets_at: numberOr(body.period_resets_at, 0),
  }
}

/** How much of the account's budget is used, or null when that can't be said. Never throws. */
export async function fetchManagedQuotaSnapshot(config: AIConfig): Promise<ManagedQuotaSnapshot | null> {
  if (!config.useManagedAI || !config.sessionToken) return null
  try {
    const response = await sendManagedRequest(config, '/v1/ai/quota', { signal: AbortSignal.timeout(PATIENCE) })
    return response.ok ? readSnapshot((await response.json()) as Record<string, unknown> | null) : null
  } catch (error) {
    console.warn('[aiService] failed to fetch managed quota', error)
    return null
  }
}
