import { errorText } from '#shared/result.ts'
import type { SyncRunTrigger } from '#shared/sync/service/index.ts'
import { isReportableSkipReason, type SkipRecord } from '../ground/index.ts'
import type { SyncPhaseRecord, SyncRunDebugSummary, SyncRunEffect, SyncRunPhase } from './types.ts'

export type RunRecorder = ReturnType<typeof createRunRecorder>

/** Keeps what a run did and how long it took. */
export function createRunRecorder(
  { runId, vaultId, trigger }: { runId: string; vaultId: string; trigger: SyncRunTrigger },
  onPhase?: (phase: SyncRunPhase) => void,
) {
  const effects: SyncRunEffect[] = []
  const summary: SyncRunDebugSummary = {
    runId,
    vaultId,
    trigger,
    startedAt: Date.now(),
    completedAt: 0,
    durationMs: 0,
    phases: [],
    effectCounts: {},
    filesBefore: 0,
    filesAfter: 0,
    skipped: [],
    errors: [],
    pushDecisions: [],
    resolutionDecisions: [],
  }
  return {
    effects,
    summary,
    addEffect: (effect: SyncRunEffect) => void effects.push(effect),

    async phase<Result>(
      phase: SyncRunPhase,
      work: () => Promise<Result>,
      count?: (result: Result) => Record<string, number>,
    ): Promise<Result> {
      onPhase?.(phase)
      const record: SyncPhaseRecord = { phase, startedAt: Date.now(), ok: false }
      summary.phases.push(record)
      try {
        const result = await work()
        record.ok = true
        if (count) record.counts = count(result)
        return result
      } catch (error) {
        record.error = errorText(error)
        summary.errors.push(`${phase}: ${record.error}`)
        throw error
      } finally {
        record.completedAt = Date.now()
        record.durationMs = record.completedAt - record.startedAt
      }
    },

    finish(skips: readonly SkipRecord[]): SyncRunDebugSummary {
      summary.skipped = [...new Set(skips.map(({ reason }) => reason))].filter(isReportableSkipReason)
      for (const { type } of effects) summary.effectCounts[type] = (summary.effectCounts[type] ?? 0) + 1
      summary.completedAt = Date.now()
      summary.durationMs = summary.completedAt - summary.startedAt
      return summary
    },
  }
}
