import { quarantinePath, SyncPullRecoveryRequiredError } from '../changes/index.ts'
import { failureCodeOf, throwIfCanceled } from '../run/failure-code.ts'
import type { RemoteDuplicate, ResolveSyncConflicts } from '../run/types.ts'
import { ancestorOf } from '#shared/sync/file-metadata.ts'
import { createConflictCopy } from './conflict-copies.ts'
import { createResolutionLog, type ResolutionLog, REUSED_COPY } from './resolution-log.ts'
import { addDuplicateKeys, type ConflictContext, settleConflict } from './settle-conflict.ts'

/**
 * Merges what two devices changed in different lines of one text. Of every other conflict one version keeps the name,
 * and the other becomes a copy beside it. What can't be settled is left to a later run.
 */
export const resolveSyncConflicts: ResolveSyncConflicts = async (context, plan, audit) => {
  const { db, vaultId, client, signal } = context
  const log = createResolutionLog(audit)

  /** Runs the work for one conflict. A failure doesn't stop the others, but the run reports it at its end. */
  async function attempt(what: string, path: string, work: () => Promise<void>, onFailure: (code: string) => unknown) {
    throwIfCanceled(signal)
    try {
      await work()
    } catch (error) {
      if (error instanceof SyncPullRecoveryRequiredError) throw error
      throwIfCanceled(signal)
      console.error(`[sync] ${what} failed for ${path}:`, error)
      await onFailure(failureCodeOf(error))
    }
  }

  for (const conflict of plan.conflicts) {
    const { path } = conflict
    const settle = async () => {
      if (!(await settleConflict(context, conflict, log))) quarantinePath(plan, path)
    }
    await attempt('conflict resolution', path, settle, async (code) => {
      quarantinePath(plan, path, code)
      const markPending = "UPDATE sync_state SET sync_status = 'pending_upload' WHERE file_path = ? AND vault_id = ?"
      await db.run(markPending, [path, vaultId]).catch(() => {})
    })
  }

  const failDuplicate = (path: string) => (code: string) => {
    if (!plan.failed.some((failure) => failure.path === path && failure.code === code)) plan.failed.push({ path, code })
  }
  for (const duplicate of plan.remoteDuplicates) {
    const preserve = () => preserveDuplicate(context, duplicate, log)
    await attempt('remote duplicate preservation', duplicate.path, preserve, failDuplicate(duplicate.path))
  }
  for (const { path, blobId, version } of plan.remoteDeletes) {
    const remove = () => client.deleteBlob(blobId, version, signal)
    await attempt('remote cleanup', path, remove, failDuplicate(path))
  }
  const { conflictsResolved, autoMerged, localFileChanges } = log
  return { conflictsResolved, autoMerged, localFileChanges }
}

/** The blob goes only when its content has a file of its own. */
async function preserveDuplicate(
  context: ConflictContext,
  duplicate: RemoteDuplicate,
  log: ResolutionLog,
): Promise<void> {
  const { path, blobId, version, canonicalBlobId, canonicalVersion } = duplicate
  if (await addDuplicateKeys(context, duplicate, log)) {
    await context.client.deleteBlob(blobId, version, context.signal)
    return
  }
  const content = await duplicate.content.read()
  const copy = await createConflictCopy(context, { originalPath: path, content, blobId, version })
  if (copy.isNew) log.localFileChanges.push({ path: copy.path, action: 'added', source: 'conflict_copy' })
  await context.client.deleteBlob(blobId, version, context.signal)
  log.report(path, {
    operation: 'duplicate_remote_path',
    ...(copy.isNew ? { reason: 'duplicate_remote_same_path', action: 'duplicate_remote_conflict_copy' } : REUSED_COPY),
    canonicalBlobId,
    canonicalVersion,
    otherBlobId: blobId,
    otherVersion: version,
    result: 'preserved_copy',
  })
  log.conflictsResolved.push({
    originalPath: path,
    conflictCopyPath: copy.path,
    originalKept: 'remote',
    fileKind: ancestorOf(path, content) === null ? 'binary' : 'text',
    deduped: !copy.isNew,
  })
}
