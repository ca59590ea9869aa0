import { randomBytes, randomUUID } from 'node:crypto'
import { setTimeout as sleepFor } from 'node:timers/promises'
import {
  INITIAL_UPLOAD_PROTOCOL,
  TransportError,
  type AtomicUploadHandle,
  type AtomicUploadPrepareRequest,
  type AtomicUploadReceipt,
  type AtomicUploadStatus,
} from '#shared/sync/service/index.ts'
import { clearSyncQueuePath, deleteSyncStateRow } from '../ground/index.ts'
import {
  assertRemoteSnapshotUnchanged,
  AtomicInitialUploadError,
  atomicSetupMode,
  buildInitialUploadItems,
  computeItemManifestDigest,
  requireManifestSnapshotDigest,
  requireReviewed,
  revalidateApprovedUpload,
  sealInitialUploadItem,
  type AtomicUploadOptions,
  type UploadSource,
} from './atomic-upload-plan.ts'
import type { AtomicUploadRecord } from './types.ts'
import { verifyCommittedInitialUpload, type AtomicUploadResult } from './verify-atomic-upload.ts'

const ATOMIC_STAGE_PACING_MS = 125
const ATOMIC_STAGE_ATTEMPTS = 6
const LONGEST_BACKOFF = 8

const isNotFound = (error: unknown) => error instanceof TransportError && error.code === 'not_found'
const isRetryable = (error: unknown) => error instanceof TransportError && error.retryable
const isReviewChanged = (error: unknown) => error instanceof AtomicInitialUploadError && error.code === 'review_changed'

const sleepUnderSignal = (milliseconds: number, signal?: AbortSignal) =>
  sleepFor(milliseconds, undefined, { signal }).catch((error: unknown) => {
    signal?.throwIfAborted()
    throw error
  })

export const atomicHandleOf = ({
  clientOperationId,
  handleToken,
  operationId,
}: AtomicUploadRecord): AtomicUploadHandle => ({
  protocol: INITIAL_UPLOAD_PROTOCOL,
  clientOperationId,
  handleToken,
  ...(operationId && { operationId }),
})

function requireAdvertised({ transport, approvedPreflight }: AtomicUploadOptions): void {
  const isMerge = atomicSetupMode(approvedPreflight) === 'merge_safe_v1'
  if (!(isMerge ? transport.supportsAtomicInitialMerge : transport.supportsAtomicInitialUpload))
    throw new AtomicInitialUploadError('unsupported', 'Atomic initial upload is unavailable.')
}

function assertSavedUploadEvidence({ approvedPreflight: preflight }: AtomicUploadOptions, saved: AtomicUploadRecord) {
  const isSame =
    (saved.setupMode ?? 'upload_only_v1') === atomicSetupMode(preflight) &&
    saved.localDigest === preflight.localDigest &&
    saved.settingsDigest === preflight.settingsDigest &&
    saved.remoteDigest === preflight.remoteDigest &&
    saved.manifestSnapshotDigest === requireManifestSnapshotDigest(preflight)
  requireReviewed(isSame, 'The saved upload review evidence changed.')
}

/** Forgets an upload that the service has dropped. */
async function reset({ db, vaultId, persist }: AtomicUploadOptions, { affectedItems }: AtomicUploadRecord) {
  await db.transaction(async (scope) => {
    for (const { path } of affectedItems) {
      await deleteSyncStateRow(scope, path, vaultId)
      await clearSyncQueuePath(scope, path, vaultId)
    }
    await scope.run('DELETE FROM manifest_cursor WHERE vault_id = ?', [vaultId])
  })
  await persist(null)
}

type EndedStatus = Exclude<AtomicUploadStatus, { state: 'prepared' }>

/** A committed upload is proven; of any other only the traces are left to remove. */
async function conclude(
  options: AtomicUploadOptions,
  record: AtomicUploadRecord,
  status: EndedStatus,
): Promise<AtomicUploadResult> {
  if (status.state === 'committed')
    return verifyCommittedInitialUpload(options, status.receipt as AtomicUploadReceipt, record)
  await reset(options, record)
  throw new AtomicInitialUploadError('recovery_reset', `Atomic initial upload ${status.state}.`)
}

function toPrepareRequest(
  { approvedPreflight: preflight }: AtomicUploadOptions,
  { clientOperationId, handleToken, itemManifestDigest, affectedItems }: AtomicUploadRecord,
): AtomicUploadPrepareRequest {
  return {
    protocol: INITIAL_UPLOAD_PROTOCOL,
    setupMode: atomicSetupMode(preflight),
    clientOperationId,
    handleToken,
    expectedManifestCursor: preflight.manifestCursor,
    remoteDigest: preflight.remoteDigest,
    manifestSnapshotDigest: requireManifestSnapshotDigest(preflight),
    itemManifestDigest,
    expectedItemCount: affectedItems.length,
    expectedBytes: affectedItems.reduce((sum, { expectedCiphertextBytes }) => sum + expectedCiphertextBytes, 0),
  }
}

/** Saved before the service gets the upload, so that a crash can't leave an unknown one. */
async function beginUpload(
  options: AtomicUploadOptions,
  sources: readonly UploadSource[],
): Promise<AtomicUploadRecord> {
  const { approvedPreflight: preflight, persist } = options
  const affectedItems = await buildInitialUploadItems(options, sources, randomUUID)
  await assertRemoteSnapshotUnchanged(options)
  const record: AtomicUploadRecord = {
    protocol: INITIAL_UPLOAD_PROTOCOL,
    setupMode: atomicSetupMode(preflight),
    phase: 'preparing',
    clientOperationId: randomUUID(),
    handleToken: randomBytes(32).toString('hex'),
    localDigest: preflight.localDigest,
    settingsDigest: preflight.settingsDigest,
    remoteDigest: preflight.remoteDigest,
    manifestSnapshotDigest: requireManifestSnapshotDigest(preflight),
    itemManifestDigest: computeItemManifestDigest(affectedItems),
    affectedItems,
  }
  await persist(record)
  return record
}

async function prepare(options: AtomicUploadOptions, record: AtomicUploadRecord): Promise<AtomicUploadStatus> {
  const { transport, signal } = options
  try {
    return await transport.prepareAtomicInitialUpload(toPrepareRequest(options, record), signal)
  } catch (error) {
    // The upload may have succeeded although its answer was lost. The service finds it by the id that this device has
    // chosen.
    return transport.getAtomicInitialUploadStatus(atomicHandleOf(record), signal).catch(() => {
      throw error
    })
  }
}

/** Takes over the service's state of the upload, and saves it when that is new. */
async function adoptHandle(
  { persist }: AtomicUploadOptions,
  record: AtomicUploadRecord,
  { protocol, clientOperationId, handleToken, operationId, expiresAt }: AtomicUploadHandle,
): Promise<AtomicUploadRecord> {
  const isOurs =
    protocol === record.protocol && clientOperationId === record.clientOperationId && handleToken === record.handleToken
  if (!isOurs) throw new AtomicInitialUploadError('protocol_invalid', 'Atomic operation identity changed.')
  if (record.operationId === operationId && record.expiresAt === expiresAt) return record
  const adopted: AtomicUploadRecord = { ...record, phase: 'prepared', operationId, expiresAt }
  await persist(adopted)
  return adopted
}

/** Sends all files that the service doesn't have yet. Nothing of them shows in the cloud vault. */
async function stageItems(
  options: AtomicUploadOptions,
  sources: readonly UploadSource[],
  given: AtomicUploadRecord,
  prepared: AtomicUploadStatus & { state: 'prepared' },
): Promise<{ record: AtomicUploadRecord; ended?: EndedStatus }> {
  const { transport, signal, sleep = sleepUnderSignal } = options
  let record = given
  let status = prepared
  let isFirst = true

  async function stage(item: AtomicUploadRecord['affectedItems'][number]): Promise<AtomicUploadStatus> {
    const sealed = await sealInitialUploadItem(options, item, sources[item.ordinal]!)
    for (let attempt = 0; ; attempt++) {
      if (!isFirst) await sleep(ATOMIC_STAGE_PACING_MS, signal)
      isFirst = false
      try {
        return await transport.stageAtomicInitialUploadItem(atomicHandleOf(record), sealed, signal)
      } catch (error) {
        signal?.throwIfAborted()
        if (!isRetryable(error)) {
          const now = await transport.getAtomicInitialUploadStatus(atomicHandleOf(record), signal)
          if (now.state === 'prepared' && now.stagedOrdinals.includes(item.ordinal)) return now
          throw error
        }
        await sleep(ATOMIC_STAGE_PACING_MS * Math.min(LONGEST_BACKOFF, 2 ** attempt), signal)
        if (attempt + 1 === ATOMIC_STAGE_ATTEMPTS) throw error
      }
    }
  }

  const staged = new Set(status.stagedOrdinals)
  for (const item of record.affectedItems) {
    signal?.throwIfAborted()
    if (staged.has(item.ordinal)) continue
    const next = await stage(item)
    if (next.state !== 'prepared') return { record, ended: next }
    status = next
    record = await adoptHandle(options, record, status.handle)
    staged.add(item.ordinal)
    options.onProgress?.({ phase: 'push', current: staged.size, total: record.affectedItems.length })
  }
  return { record }
}

/** Takes back an upload whose files have changed since; one that was committed already is proven instead. */
async function abandon(
  options: AtomicUploadOptions,
  record: AtomicUploadRecord,
  reason: unknown,
): Promise<AtomicUploadResult> {
  const status = await options.transport.abortAtomicInitialUpload(atomicHandleOf(record))
  if (status.state === 'committed') return conclude({ ...options, signal: undefined }, record, status)
  if (status.state === 'prepared') {
    throw new AtomicInitialUploadError(
      'protocol_invalid',
      'Local files changed and the atomic abort outcome is ambiguous.',
    )
  }
  await reset(options, record)
  throw reason
}

async function commit({ transport, signal }: AtomicUploadOptions, record: AtomicUploadRecord): Promise<EndedStatus> {
  const handle = atomicHandleOf(record)
  let status: AtomicUploadStatus
  try {
    status = await transport.commitAtomicInitialUpload(handle, signal)
  } catch (error) {
    status = await transport.getAtomicInitialUploadStatus(handle, signal)
    if (status.state === 'prepared') throw error
  }
  if (status.state === 'prepared')
    throw new AtomicInitialUploadError('protocol_invalid', 'Atomic commit did not return a terminal receipt.')
  return status
}

/** The saved upload as the service knows it, if it does. */
async function findSaved(
  { transport, signal }: AtomicUploadOptions,
  saved: AtomicUploadRecord,
): Promise<AtomicUploadStatus | null> {
  try {
    return await transport.getAtomicInitialUploadStatus(atomicHandleOf(saved), signal)
  } catch (error) {
    if (isNotFound(error)) return null
    throw error
  }
}

async function resumeUpload(
  options: AtomicUploadOptions,
  sources: readonly UploadSource[],
  saved: AtomicUploadRecord,
): Promise<void> {
  const items = await buildInitialUploadItems(options, sources, randomUUID)
  requireReviewed(computeItemManifestDigest(items) === saved.itemManifestDigest, 'The saved item manifest changed.')
}

/**
 * The first upload of a folder: the service shows all of its files at once, or none. What is saved on the way lets a
 * later call resume it.
 */
export const AtomicInitialUpload = {
  async execute(options: AtomicUploadOptions): Promise<AtomicUploadResult> {
    const { persisted: saved, signal } = options
    let status: AtomicUploadStatus | null = null
    if (saved) {
      assertSavedUploadEvidence(options, saved)
      status = await findSaved(options, saved)
      if (status && status.state !== 'prepared') return conclude(options, saved, status)
    } else requireAdvertised(options)

    let record: AtomicUploadRecord
    let sources: UploadSource[]
    try {
      sources = await revalidateApprovedUpload(options)
      signal?.throwIfAborted()
      if (saved) await resumeUpload(options, sources, saved)
      record = saved ?? (await beginUpload(options, sources))
    } catch (error) {
      // An upload that can't go on would stand in the way of the next one until it expires.
      if (saved && status && isReviewChanged(error)) return abandon(options, saved, error)
      throw error
    }
    if (!status) {
      if (saved) {
        await assertRemoteSnapshotUnchanged(options)
        requireAdvertised(options)
      }
      status = await prepare(options, record)
    }
    if (status.state !== 'prepared') return conclude(options, record, status)

    record = await adoptHandle(options, record, status.handle)
    try {
      const staged = await stageItems(options, sources, record, status)
      record = staged.record
      if (staged.ended) return await conclude(options, record, staged.ended)
      await revalidateApprovedUpload({ ...options, persisted: record })
    } catch (error) {
      if (isReviewChanged(error)) return abandon(options, record, error)
      throw error
    }
    return conclude(options, record, await commit(options, record))
  },

  /** Takes the saved upload back. Returns a result when the service had committed it already. */
  async abort(options: AtomicUploadOptions): Promise<AtomicUploadResult | null> {
    const { persisted: saved, transport, signal } = options
    if (!saved) return null
    assertSavedUploadEvidence(options, saved)
    let status: AtomicUploadStatus
    try {
      status = await transport.abortAtomicInitialUpload(atomicHandleOf(saved), signal)
    } catch (error) {
      if (!isNotFound(error)) throw error
      await assertRemoteSnapshotUnchanged(options)
      await reset(options, saved)
      return null
    }
    if (status.state === 'committed') return conclude(options, saved, status)
    if (status.state === 'prepared')
      throw new AtomicInitialUploadError('protocol_invalid', 'Atomic abort did not reach a terminal state.')
    await reset(options, saved)
    return null
  },
}
