import { SYNC_RUN_PHASES, SYNC_RUN_TRIGGERS } from '#shared/sync/service/index.ts'
import {
  hashDiagnosticValue,
  hashSyncPath,
  normalizeDiagnosticToken,
  normalizeRunId,
  normalizeVersionToken,
} from './diagnostic-tokens.ts'

/** What is kept of a run for diagnosis: no name, path, id or message, only digests, codes and counts. */
export interface SyncRunRecord {
  schemaVersion: 1
  result: string
  /** Stays on this device. */
  monitor?: unknown
  [more: string]: unknown
}

type Reader = (value: unknown) => unknown
type Fields = Record<string, unknown>

export const LIST_CAP = 200

const isPlainObject = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const amount: Reader = (value) => (Number.isFinite(value) ? Math.max(0, value as number) : 0)
/** Left out where the value is invalid. */
const optional =
  (isValid: (value: unknown) => boolean, read: Reader): Reader =>
  (value) =>
    isValid(value) ? read(value) : undefined
const optionalAmount = optional(Number.isFinite, amount)
const isText = (value: unknown) => typeof value === 'string' && value !== ''
const oneOf =
  (known: readonly string[], otherwise?: string): Reader =>
  (value) =>
    known.includes(value as string) ? value : otherwise
const isTrue: Reader = (value) => value === true

/** Left out where the value is no record. */
const record =
  (fields: Record<string, Reader>): Reader =>
  (value) => {
    if (!isPlainObject(value)) return undefined
    const read = Object.entries(fields).map(([name, reader]) => [name, reader(value[name])] as const)
    return Object.fromEntries(read.filter(([, part]) => part !== undefined))
  }
const list =
  (read: Reader): Reader =>
  (value) =>
    Array.isArray(value)
      ? value
          .slice(0, LIST_CAP)
          .map(read)
          .filter((item) => item !== undefined)
      : []

/** Reads numbers by their tokens. Entries that get the same token are added up. */
const counts: Reader = (value) => {
  const sums: Record<string, number> = {}
  if (!isPlainObject(value)) return sums
  for (const [name, count] of Object.entries(value).slice(0, LIST_CAP)) {
    const key = normalizeDiagnosticToken(name)
    if (Number.isFinite(count)) sums[key] = (sums[key] ?? 0) + Math.max(0, count as number)
  }
  return sums
}

const digest =
  (length: number, hash: (text: string) => string): Reader =>
  (value) => {
    const text = typeof value === 'string' ? value : 'unknown'
    return new RegExp(`^[\\da-f]{${length}}$`, 'i').test(text) ? text.toLowerCase() : hash(text)
  }
const pathHash = digest(64, hashSyncPath)
const blobIdHash = digest(32, (id) => hashDiagnosticValue('blob-id', id))
const optionalBlobIdHash = optional(isText, blobIdHash)
const contentHash = optional(
  isText,
  digest(32, (hash) => hashDiagnosticValue('content-hash', hash)),
)
const token = normalizeDiagnosticToken
const phase = oneOf(SYNC_RUN_PHASES)

const path = record({ pathHash })
const failedPath = { pathHash, code: token }
const actionCounts = { actions: counts, reasons: counts }
const skippedPaths = list(record({ pathHash, reason: token, scope: token, bytes: optionalAmount }))

const EFFECTS: Record<string, Record<string, Reader>> = {
  'local-file-created': { pathHash, source: token },
  'local-file-updated': { pathHash, source: token },
  'local-file-deleted': { pathHash, source: token },
  'local-file-renamed': { pathHash, originalPathHash: pathHash, source: token },
  'conflict-copy-created': { pathHash, originalPathHash: pathHash },
  'remote-file-uploaded': { pathHash, blobIdHash, version: amount },
  'remote-file-deleted': { pathHash, blobIdHash },
  'state-sync-applied': { count: amount },
  'state-sync-pushed': { count: amount },
  'sync-delete-decision-pending': { direction: token, status: token, pathCount: amount },
  'sync-warning': { code: token },
}
const effect: Reader = (value) => {
  const type = isPlainObject(value) ? String(value['type']) : ''
  return Object.hasOwn(EFFECTS, type) ? record({ type: token, ...EFFECTS[type] })(value) : undefined
}

const monitor = record({
  filesBefore: optionalAmount,
  filesAfter: optionalAmount,
  effects: list(effect),
  pull: record({
    downloaded: list(record({ pathHash, version: amount })),
    locallyDeleted: list(path),
    conflicts: list(record({ pathHash, localVersion: amount, remoteVersion: amount })),
    failed: list(record(failedPath)),
  }),
  push: record({
    uploaded: list(record({ pathHash, blobIdHash, version: amount })),
    deleted: list(record({ pathHash, blobIdHash })),
    failed: list(record({ pathHash, action: token, code: token })),
    declinedDeletes: list(path),
  }),
  localFileChanges: list(record({ pathHash, action: token, source: token })),
  conflictResolutions: list(record({ originalPathHash: pathHash, conflictCopyPathHash: pathHash, deduped: isTrue })),
  autoMerged: list(path),
  pushDecisions: list(
    record({
      pathHash,
      blobIdHash: optionalBlobIdHash,
      action: token,
      reason: token,
      previousHashFingerprint: contentHash,
      currentHashFingerprint: contentHash,
      previousRemoteVersion: optionalAmount,
    }),
  ),
  resolutionDecisions: list(
    record({
      pathHash,
      operation: token,
      reason: token,
      action: token,
      canonicalBlobIdHash: optionalBlobIdHash,
      otherBlobIdHash: optionalBlobIdHash,
      canonicalVersion: optionalAmount,
      otherVersion: optionalAmount,
      result: token,
      timestamp: amount,
    }),
  ),
  stateSync: record({ pushed: amount, applied: amount }),
  eligibility: record({
    hasUnresolvedItems: isTrue,
    localScanComplete: isTrue,
    remoteScanComplete: isTrue,
    localSkipped: skippedPaths,
    remoteSkipped: skippedPaths,
    incompleteSubtrees: list(record({ pathHash, reason: token })),
    deletionInferenceBlocked: list(record({ pathHash, reason: token, scope: token })),
  }),
  truncated: counts,
})

const readRecord = record({
  schemaVersion: () => 1,
  runId: normalizeRunId,
  recordedAt: amount,
  platform: oneOf(['desktop', 'mobile'], 'unknown'),
  appVersion: normalizeVersionToken,
  trigger: oneOf(SYNC_RUN_TRIGGERS, 'unknown'),
  result: oneOf(['success', 'partial', 'skipped', 'timeout', 'canceled', 'interrupted', 'duplicate'], 'failed'),
  durationMs: amount,
  phases: list((value) => {
    const read = {
      phase,
      ok: isTrue,
      durationMs: optionalAmount,
      counts: optional(isPlainObject, counts),
      errorCode: optional((value) => typeof value === 'string', token),
    }
    const item = record(read)(value) as Fields | undefined
    return item?.['phase'] ? item : undefined
  }),
  effectCounts: counts,
  pushDecisionCounts: (value) => record(actionCounts)(value ?? {}),
  resolutionDecisionCounts: (value) => record({ operations: counts, ...actionCounts })(value ?? {}),
  skipped: list(token),
  errors: list(record({ phase, code: token })),
  warningCodes: list(token),
  failedPushCodes: list(token),
  failedPullCodes: list(token),
  counts: (value) =>
    record({
      uploaded: amount,
      downloaded: amount,
      remoteDeleted: amount,
      localDeleted: amount,
      conflicts: amount,
      autoMerged: amount,
      localFileChanges: amount,
      pushFailed: amount,
      pullFailed: amount,
      statePushed: amount,
      stateApplied: amount,
    })(value ?? {}),
  monitor,
})

/**
 * Returns the record in its stored form, or undefined if the value is no record. Texts that could contain names are
 * replaced by hashes.
 */
export const parseSyncRunRecord = (value: unknown): SyncRunRecord | undefined =>
  readRecord(value) as SyncRunRecord | undefined
