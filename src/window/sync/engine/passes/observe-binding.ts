import type { RunToken } from '../journal/index.ts'
import type { ObservationStamps } from './observation-stamps.ts'
import { type ObservationResult, SKIPPED_EXAMPLES, type SkippedEntries } from './results.ts'
import type { SettleState } from './settle-state.ts'

export interface BindingObservation {
  stamps: ObservationStamps
  settle: SettleState
  /** Scans all files. `repointed` is the number of index entries that were moved after their files. */
  scan(run: RunToken): Promise<{ result: ObservationResult; repointed: number }>
  /** For both functions, `state` is a text that identifies the state of files and journal. */
  observeAttachments(run: RunToken, state: string): Promise<{ pending: number; projected: number }>
  /** `leftOut` has the titles of captures that can't be synced. */
  observeRecords(run: RunToken): Promise<{ pending: number; captured: number; leftOut: string[] }>
  journalState(): Promise<unknown>
}

function withCaptures(skipped: SkippedEntries | undefined, titles: readonly string[]): SkippedEntries | undefined {
  if (titles.length === 0) return skipped
  const captures = titles.map((path) => ({ path, reason: 'capture' as const }))
  return {
    count: (skipped?.count ?? 0) + titles.length,
    examples: [...(skipped?.examples ?? []), ...captures].slice(0, SKIPPED_EXAMPLES),
  }
}

/** Looks for local changes of every kind. The folder is left out while nothing speaks for a change in it. */
export async function observeBinding(binding: BindingObservation, run: RunToken): Promise<ObservationResult> {
  const { stamps, settle } = binding
  const generation = stamps.stamp()
  const quiet = settle.isEmpty ? stamps.quiet() : null
  const scanned = quiet ? { result: { ...quiet, changed: 0 }, repointed: 0 } : await binding.scan(run)
  const { result, repointed } = scanned
  if (!quiet && !result.settling) stamps.completed(generation, result)

  const state = JSON.stringify([stamps.stamp(), quiet ? 0 : result.changed, await binding.journalState()])
  const attachments = await binding.observeAttachments(run, state)
  const records = await binding.observeRecords(run)
  return {
    ...result,
    skipped: withCaptures(result.skipped, records.leftOut),
    changed: result.changed + records.captured,
    statePending: attachments.pending + records.pending,
    projected: attachments.projected + repointed,
  }
}
