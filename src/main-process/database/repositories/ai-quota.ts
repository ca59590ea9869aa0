import type { Connection } from '../types.ts'
import type { PreferencesRepository } from './preferences.ts'

const FEATURES = ['ask_brain', 'summarize', 'autotag', 'transcription'] as const

type AIQuotaFeature = (typeof FEATURES)[number]

/** The managed service's own count; it is stored whole, with whatever else it says. */
export interface AIQuotaServerSnapshot {
  by_feature: Record<AIQuotaFeature, { count: number }>
}

/** "YYYY-MM" in UTC. */
function aiQuotaMonthKey(time: Date | number = Date.now()): string {
  return new Date(time).toISOString().slice(0, 7)
}

export function createAIQuotaRepository(connection: Connection, setPrefStmt: PreferencesRepository['setPrefStmt']) {
  const find = connection
    .prepare<[string, string], number>('SELECT used FROM ai_quota_usage WHERE feature = ? AND month_key = ?')
    .pluck()
  const increment = connection
    .prepare<[string, string], number>(`
      INSERT INTO ai_quota_usage (feature, month_key, used) VALUES (?, ?, 1)
      ON CONFLICT (feature, month_key) DO UPDATE SET used = used + 1 RETURNING used`)
    .pluck()
  const set = connection.prepare<[string, string, number]>(
    'INSERT OR REPLACE INTO ai_quota_usage (feature, month_key, used) VALUES (?, ?, ?)',
  )

  const getAIQuotaUsed = (feature: string, monthKey = aiQuotaMonthKey()): number => find.get(feature, monthKey) ?? 0

  const mirror = connection.transaction((snapshot: AIQuotaServerSnapshot, monthKey: string) => {
    for (const feature of FEATURES) set.run(feature, monthKey, snapshot.by_feature[feature].count)
    setPrefStmt.run('managed_quota_snapshot', JSON.stringify(snapshot))
  })

  return {
    aiQuotaMonthKey,
    getAIQuotaUsed,
    incrementAIQuotaUsed: (feature: string, monthKey = aiQuotaMonthKey()): number => increment.get(feature, monthKey)!,
    getAIQuotaSnapshot: (monthKey = aiQuotaMonthKey()) =>
      Object.fromEntries(FEATURES.map((feature) => [feature, getAIQuotaUsed(feature, monthKey)])) as Record<
        AIQuotaFeature,
        number
      >,
    mirrorAIQuotaFromServer: (snapshot: AIQuotaServerSnapshot, monthKey = aiQuotaMonthKey()): void =>
      mirror(snapshot, monthKey),
  }
}
