import type { Page } from '../../channels/index.ts'
import { getTransactionScope, type IndexDatabase } from '../../database/index.ts'
import { fetchManagedQuotaSnapshot } from '../managed/quota.ts'
import type { AIConfig } from '../providers/types.ts'
import type { AITelemetryFeature } from './telemetry.ts'

export type CountedFeature = Exclude<AITelemetryFeature, 'autotag' | 'voice_insights'>

const FIRST_CALL = 'managed_ai_first_call_fired'

export type AIUsage = ReturnType<typeof createAIUsage>

/** Counts what was asked. The managed service counts by itself: its numbers are taken over. Nothing here throws. */
export function createAIUsage(index: IndexDatabase) {
  /** In its turn, or another's transaction that is undone would take it along. */
  const inTurn = <Result>(work: () => Result) => getTransactionScope(index.getDb()).step(work)

  async function reportManagedAiFirstCall(page: Page, feature: CountedFeature): Promise<void> {
    try {
      const isFirst = await inTurn(() => {
        if (index.getPreference(FIRST_CALL)) return false
        index.setPreference(FIRST_CALL, '1')
        return true
      })
      if (isFirst) page.send('ai:telemetry', { eventName: 'managed_ai_first_call', properties: { feature } })
    } catch (error) {
      console.error('[AI Telemetry] managed_ai_first_call failed:', error)
    }
  }

  async function refreshManagedQuotaMirror(config: AIConfig): Promise<void> {
    if (!config.useManagedAI) return
    try {
      const snapshot = await fetchManagedQuotaSnapshot(config)
      if (snapshot) await inTurn(() => index.mirrorAIQuotaFromServer(snapshot))
    } catch (error) {
      console.error('[AI Quota Mirror] refresh failed:', error)
    }
  }

  /** To be called after each answer that the user got. */
  async function countAIUse(page: Page, config: AIConfig, feature: CountedFeature): Promise<void> {
    if (config.useManagedAI) {
      await reportManagedAiFirstCall(page, feature)
      return refreshManagedQuotaMirror(config)
    }
    try {
      await inTurn(() => index.incrementAIQuotaUsed(feature === 'ask_brain' ? feature : 'summarize'))
    } catch (error) {
      console.error('[AI Quota] increment failed:', error)
    }
  }

  return { countAIUse, reportManagedAiFirstCall, refreshManagedQuotaMirror }
}
