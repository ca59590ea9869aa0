import { access } from 'node:fs/promises'
import { isAbsolute, relative, resolve } from 'node:path'
import { createSerialQueue } from '#shared/serial-queue.ts'
import {
  emptyHealthReport,
  type BindingEndpoint,
  type EligibilityReport,
  type StorageQuota,
  type SyncHealthReport,
  type SyncRunSnapshot,
} from '#shared/sync/service/index.ts'
import type { CallbackDb } from '../../database/types.ts'
import { bindingFingerprint } from '../binding-identity.ts'
import type { SyncPreferences } from './preferences.ts'

const SYNC_HEALTH_EVIDENCE_KEY = 'sync.health_evidence.v1'
const MAX_SYNC_FILE_BYTES = 10 * 1024 * 1024

type SyncHealthRecord = Pick<
  SyncHealthReport,
  | 'lastCompletedAt'
  | 'lastSuccessfulAt'
  | 'lastError'
  | 'partialFailureCount'
  | 'needsReconciliation'
  | 'eligibility'
  | 'quota'
> & { conflictCopies: string[] }

const EMPTY: SyncHealthRecord = {
  lastCompletedAt: null,
  lastSuccessfulAt: null,
  lastError: null,
  partialFailureCount: 0,
  conflictCopies: [],
  needsReconciliation: false,
  eligibility: null,
  quota: null,
}

/** What a run that ended well may still have to say: its files failed for one of these reasons. */
const FILE_ERRORS = {
  quota_exceeded: 'You have run out of cloud storage. Free space or upgrade your plan.',
  auth: 'Your session has expired. Sign in again to resume sync.',
}

const NO_QUOTA: StorageQuota = { plan: 'free', used: 0, limit: null }

function errorOf(before: SyncHealthRecord, code: string, message: string, completedAt: number) {
  // Since the first one of an unbroken series.
  return { code, message, at: before.lastError?.code === code ? before.lastError.at : completedAt }
}

function quotaOf({ quota: before }: SyncHealthRecord, blockedAt: number, quota: StorageQuota = before ?? NO_QUOTA) {
  const { plan, used, limit } = quota
  const noticeShownAt = before?.blockedAt === blockedAt ? before.noticeShownAt : null
  return { plan, used, limit, blockedAt, noticeShownAt }
}

function afterRun(before: SyncHealthRecord, completedAt: number, result: NonNullable<SyncRunSnapshot['result']>) {
  const withError = (lastError: SyncHealthRecord['lastError']) => ({
    lastError,
    quota: lastError?.code === 'quota_exceeded' ? quotaOf(before, lastError.at) : null,
  })
  if (result.ok) {
    const failures = [...result.pull.failed, ...result.push.failed]
    const code = (['quota_exceeded', 'auth'] as const).find((known) => failures.some((file) => file.code === known))
    const copies = result.conflictsResolved.map(({ conflictCopyPath }) => conflictCopyPath)
    return {
      lastCompletedAt: completedAt,
      lastSuccessfulAt: completedAt,
      ...withError(code ? errorOf(before, code, FILE_ERRORS[code], completedAt) : null),
      partialFailureCount: failures.length,
      conflictCopies: [...new Set([...before.conflictCopies, ...copies])],
      needsReconciliation: false,
      eligibility: result.eligibility,
    }
  }
  const { code, message } = result.error
  if (code === 'canceled') return { ...before, lastCompletedAt: completedAt, needsReconciliation: true }
  return { ...before, lastCompletedAt: completedAt, ...withError(errorOf(before, code, message, completedAt)) }
}

function skippedFilesOf(report: EligibilityReport | null): SyncHealthReport['skippedFiles'] {
  if (!report) return []
  const skipped = [...report.local.skipped, ...report.remote.skipped, ...report.deletionInferenceBlocked]
  const files = new Map(
    skipped
      .filter(({ reason }) => reason === 'oversized')
      .map(({ path, bytes = 0 }) => [
        path,
        { path, sizeBytes: bytes, limitBytes: MAX_SYNC_FILE_BYTES, reason: 'file_too_large' as const },
      ]),
  )
  return [...files.values()].sort((a, b) => a.path.localeCompare(b.path))
}

async function isInVault(vault: string, path: string): Promise<boolean> {
  const file = resolve(vault, path.replace(/^\//, ''))
  const inside = relative(vault, file)
  if (!inside || inside.startsWith('..') || isAbsolute(inside)) return false
  return access(file).then(
    () => true,
    () => false,
  )
}

async function countPending(db: CallbackDb, { localPath, remoteVaultId }: BindingEndpoint, copies: string[]) {
  const total = async (table: string, where: string, params: string[]) =>
    (await db.query<{ total: number }>(`SELECT COUNT(*) AS total FROM ${table} WHERE ${where}`, params))[0]!.total
  const ofVault = (table: string) => total(table, 'vault_id = ?', [remoteVaultId])
  const binding = [localPath, remoteVaultId]
  const [states, retryQueue, stateQueue, pendingDeletionDecisions, conflicts] = await Promise.all([
    db.query<{ sync_status: string; total: number }>(
      `SELECT sync_status, COUNT(*) AS total FROM sync_state
       WHERE sync_status IN ('pending_upload', 'pending_download', 'conflict') AND +vault_id = ? GROUP BY sync_status`,
      [remoteVaultId],
    ),
    ofVault('sync_queue'),
    ofVault('state_sync_queue'),
    total('sync_deletion_decisions', 'local_vault_path = ? AND remote_vault_id = ?', binding),
    db.query<{ conflict_copy_path: string; status: string }>(
      'SELECT conflict_copy_path, status FROM sync_conflicts WHERE local_vault_path = ? AND remote_vault_id = ?',
      binding,
    ),
  ])
  const inState = (status: string) => states.find(({ sync_status }) => sync_status === status)?.total ?? 0
  const tracked = new Set(conflicts.map(({ conflict_copy_path }) => conflict_copy_path))
  const untracked = copies.filter((copy) => !tracked.has(copy)).map((copy) => isInVault(localPath, copy))
  const copiesLeft = (await Promise.all(untracked)).filter(Boolean).length
  const unresolved = conflicts.filter(({ status }) => status === 'unresolved').length
  return {
    pendingUploads: inState('pending_upload'),
    pendingDownloads: inState('pending_download'),
    retryQueue,
    stateQueue,
    conflicts: Math.max(inState('conflict'), unresolved + copiesLeft),
    pendingDeletionDecisions,
  }
}

export type SyncHealthEvidence = ReturnType<typeof createSyncHealthEvidence>

/** What the last runs of each folder left behind, for the health that the window shows. */
export function createSyncHealthEvidence({ getPreference, setPreference }: SyncPreferences) {
  /** The vaults whose stored state is outdated, because storing the new one has failed. */
  const failed = new Set<string>()
  const inTurn = createSerialQueue()

  function load(): Record<string, Partial<SyncHealthRecord>> {
    const records: unknown = JSON.parse(getPreference(SYNC_HEALTH_EVIDENCE_KEY) || '{}')
    if (typeof records !== 'object' || records === null || Array.isArray(records))
      throw new Error('sync health evidence is invalid')
    return records as Record<string, Partial<SyncHealthRecord>>
  }
  const recordOf = (fingerprint: string): SyncHealthRecord => ({ ...EMPTY, ...load()[fingerprint] })

  /** `edit` returns null to change nothing. */
  function update(
    binding: BindingEndpoint,
    edit: (record: SyncHealthRecord) => SyncHealthRecord | null,
  ): Promise<boolean> {
    const fingerprint = bindingFingerprint(binding)
    return inTurn(async () => {
      try {
        const changed = edit(recordOf(fingerprint))
        if (!changed) return false
        await setPreference(SYNC_HEALTH_EVIDENCE_KEY, JSON.stringify({ ...load(), [fingerprint]: changed }))
        failed.delete(fingerprint)
        return true
      } catch (error) {
        failed.add(fingerprint)
        throw error
      }
    })
  }

  return {
    async record(run: SyncRunSnapshot): Promise<void> {
      const { completedAt, result } = run
      if (completedAt !== undefined && result) await update(run, (record) => afterRun(record, completedAt, result))
    },

    /** What the account says of its storage, null when there is room again. */
    recordQuotaSnapshot: (binding: BindingEndpoint, quota: StorageQuota | null): Promise<boolean> =>
      update(binding, (record) => {
        const isFull = record.lastError?.code === 'quota_exceeded'
        if (!quota) return { ...record, lastError: isFull ? null : record.lastError, quota: null }
        return isFull ? { ...record, quota: quotaOf(record, record.lastError!.at, quota) } : record
      }),

    /** False when the notice is no longer the current one. */
    acknowledgeQuotaNotice: (binding: BindingEndpoint, blockedAt: number): Promise<boolean> =>
      update(binding, (record) => {
        if (record.lastError?.code !== 'quota_exceeded' || record.lastError.at !== blockedAt) return null
        return { ...record, quota: { ...quotaOf(record, blockedAt), noticeShownAt: blockedAt } }
      }),

    /** Never throws. */
    async read(getDb: () => CallbackDb, binding: BindingEndpoint | null): Promise<SyncHealthReport> {
      if (!binding) return emptyHealthReport(true)
      const { localPath, remoteVaultId } = binding
      const unknown = { ...emptyHealthReport(false), binding: { localPath, remoteVaultId } }
      const fingerprint = bindingFingerprint(binding)
      try {
        // What a run has just left may still be on its way to the index.
        const { conflictCopies, ...record } = await inTurn(() => recordOf(fingerprint))
        if (failed.has(fingerprint)) return unknown
        return {
          ...unknown,
          ...record,
          ...(await countPending(getDb(), binding, conflictCopies)),
          skippedFiles: skippedFilesOf(record.eligibility),
          available: record.lastSuccessfulAt === null || record.eligibility !== null,
        }
      } catch {
        return unknown
      }
    },
  }
}
