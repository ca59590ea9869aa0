import { z } from 'zod'
import { DAY_MS } from '#shared/paths/index.ts'
import {
  SYNC_RUN_ERROR_CODES,
  SYNC_RUN_TRIGGERS,
  type BindingEndpoint,
  type SyncActivityEntry,
  type SyncActivityList,
  type SyncRunConnection,
  type SyncRunSnapshot,
} from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import { bindingFingerprint } from '../binding-identity.ts'
import { classifyRunOutcome } from '../classify-run-outcome.ts'

const ACTIVITY_HISTORY_RETENTION_MS = 14 * DAY_MS
const ACTIVITY_HISTORY_LIMIT = 500

const RECOVERY_STATUSES = ['prepared', 'restored', 'cleared', 'required'] as const
export type RecoveryStatus = (typeof RECOVERY_STATUSES)[number]

const NEWEST_FIRST = 'ORDER BY created_at DESC, id DESC'

const activityToken = (limit: number) => z.string().regex(new RegExp(`^[\\w.:-]{1,${limit}}$`))
const count = z.int().nonnegative()

const rowSchema = z
  .object({
    id: activityToken(512),
    run_id: activityToken(256),
    kind: z.enum(['run', 'offline', 'quota', 'canceled', 'conflict', 'deletion_review', 'recovery']),
    outcome: z.enum(['success', 'warning', 'error', 'info']),
    endpoint_kind: z.enum(['active', 'provisional']),
    trigger: z.enum(SYNC_RUN_TRIGGERS).nullable(),
    uploaded: count,
    downloaded: count,
    deleted: count,
    failed: count,
    conflicts: count,
    auto_merged: count,
    pending_deletion_decisions: count,
    occurrence_count: count.min(1),
    error_code: z.enum(SYNC_RUN_ERROR_CODES).nullable(),
    recovery_status: z.enum(RECOVERY_STATUSES).nullable(),
    created_at: count,
  })
  .transform((row): SyncActivityEntry => ({
    id: row.id,
    runId: row.run_id,
    kind: row.kind,
    outcome: row.outcome,
    endpointKind: row.endpoint_kind,
    trigger: row.trigger,
    uploaded: row.uploaded,
    downloaded: row.downloaded,
    deleted: row.deleted,
    failed: row.failed,
    conflicts: row.conflicts,
    autoMerged: row.auto_merged,
    pendingDeletionDecisions: row.pending_deletion_decisions,
    occurrenceCount: row.occurrence_count,
    errorCode: row.error_code,
    recoveryStatus: row.recovery_status,
    createdAt: row.created_at,
  }))

const isRunId = (runId: string) => activityToken(256).safeParse(runId).success

function countsOf(result: NonNullable<SyncRunSnapshot['result']>): Record<string, number> {
  if (!result.ok) return { failed: 1 }
  const { pull, push } = result
  return {
    uploaded: push.uploaded.length,
    downloaded: pull.downloaded.length,
    deleted: push.deleted.length + pull.locallyDeleted.length,
    failed: push.failed.length + pull.failed.length,
    conflicts: result.conflictsResolved.length,
    auto_merged: result.autoMerged.length,
    pending_deletion_decisions: result.deletionDecisions.pendingCount,
  }
}

export type SyncActivityHistory = ReturnType<typeof createSyncActivityHistory>

/** What sync did lately in each folder: one row for each run, and one for each step of recovery. */
export function createSyncActivityHistory(getDb: () => Scope, now: () => number = Date.now) {
  async function prune(db: Scope, fingerprint: string): Promise<void> {
    await db.run('DELETE FROM sync_activity_history WHERE created_at < ?', [now() - ACTIVITY_HISTORY_RETENTION_MS])
    await db.run(
      `DELETE FROM sync_activity_history WHERE id IN (
         SELECT id FROM sync_activity_history WHERE binding_fingerprint = ? ${NEWEST_FIRST} LIMIT -1 OFFSET ?)`,
      [fingerprint, ACTIVITY_HISTORY_LIMIT],
    )
  }

  const insert = (db: Scope, row: Record<string, string | number | null>, onConflict: string) =>
    db.run(
      `INSERT INTO sync_activity_history (${Object.keys(row).join(', ')})
       VALUES (${Object.keys(row).fill('?').join(', ')}) ON CONFLICT (id) DO ${onConflict}`,
      Object.values(row),
    )

  /** Adds a failure to the newest entry if both are of the same kind. Returns whether it did. */
  async function foldIntoNewest(db: Scope, fingerprint: string, kind: string, run: SyncRunSnapshot): Promise<boolean> {
    const [newest] = await db.query<{ id: string; kind: string; run_id: string }>(
      `SELECT id, kind, run_id FROM sync_activity_history WHERE binding_fingerprint = ? ${NEWEST_FIRST} LIMIT 1`,
      [fingerprint],
    )
    if (newest?.kind !== kind) return false
    if (newest.run_id !== run.runId) {
      await db.run(
        `UPDATE sync_activity_history SET run_id = ?, occurrence_count = occurrence_count + 1, created_at = ?
         WHERE id = ?`,
        [run.runId, run.completedAt!, newest.id],
      )
    }
    return true
  }

  const clear = (where: string, params: string[]) =>
    getDb()
      .run(`DELETE FROM sync_activity_history${where}`, params)
      .then(
        () => true,
        () => false,
      )

  return {
    async recordTerminal(run: SyncRunSnapshot): Promise<void> {
      const { completedAt, result, runId, connection } = run
      if (completedAt === undefined || !result || !isRunId(runId)) return
      const fingerprint = bindingFingerprint(run)
      const { kind, outcome, errorCode } = classifyRunOutcome(run)
      await getDb().transaction(async (db) => {
        const mayRepeat = kind === 'offline' || kind === 'quota'
        if (!mayRepeat || !(await foldIntoNewest(db, fingerprint, kind, run))) {
          const row = {
            id: `run:${fingerprint}:${runId}`,
            binding_fingerprint: fingerprint,
            run_id: runId,
            kind,
            outcome,
            endpoint_kind: connection.kind,
            trigger: run.trigger,
            ...countsOf(result),
            error_code: errorCode,
            created_at: completedAt,
          }
          await insert(db, row, 'NOTHING')
        }
        await prune(db, fingerprint)
      })
    },

    async recordRecovery(
      binding: BindingEndpoint,
      runId: string,
      status: RecoveryStatus,
      endpointKind: SyncRunConnection['kind'],
    ): Promise<void> {
      if (!isRunId(runId)) return
      const fingerprint = bindingFingerprint(binding)
      await getDb().transaction(async (db) => {
        const row = {
          id: `recovery:${fingerprint}:${runId}:${status}`,
          binding_fingerprint: fingerprint,
          run_id: runId,
          kind: 'recovery',
          outcome: status === 'required' ? 'error' : 'info',
          endpoint_kind: endpointKind,
          recovery_status: status,
          created_at: now(),
        }
        await insert(db, row, 'UPDATE SET created_at = excluded.created_at')
        await prune(db, fingerprint)
      })
    },

    /** Never throws. */
    async list(binding: BindingEndpoint | null): Promise<SyncActivityList> {
      if (!binding) return { available: true, entries: [], ignoredCorruptEntries: 0 }
      try {
        const fingerprint = bindingFingerprint(binding)
        const rows = await getDb().query(
          `SELECT * FROM sync_activity_history WHERE binding_fingerprint = ? AND created_at >= ?
           ${NEWEST_FIRST} LIMIT ?`,
          [fingerprint, now() - ACTIVITY_HISTORY_RETENTION_MS, ACTIVITY_HISTORY_LIMIT],
        )
        const entries = rows.map((row) => rowSchema.safeParse(row).data).filter((entry) => entry !== undefined)
        return { available: true, entries, ignoredCorruptEntries: rows.length - entries.length }
      } catch {
        return { available: false, entries: [], ignoredCorruptEntries: 0 }
      }
    },

    /** False when it failed. */
    clear: async (binding: BindingEndpoint | null): Promise<boolean> =>
      !binding || clear(' WHERE binding_fingerprint = ?', [bindingFingerprint(binding)]),
    clearAll: (): Promise<boolean> => clear('', []),
  }
}
