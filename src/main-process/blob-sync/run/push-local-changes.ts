import type { BlobTransport, FolderRename, SyncRunProgress } from '#shared/sync/service/index.ts'
import type { FileApi } from '#shared/files/index.ts'
import { filesLockedBelow, isLockedFilePath, isProtectionManifestPath, otherFormPath } from '#shared/paths/index.ts'
import { movedIntoProtection } from '#shared/sync/moved-into-protection.ts'
import type { Scope } from '../../database/types.ts'
import { filesNeedingKeys } from '../changes/index.ts'
import {
  clearSyncQueuePath,
  deleteSyncStateRow,
  diffLocalHashes,
  enqueueSyncQueue,
  getSyncStateRow,
  listQueuedPaths,
  listQueuedRenamePaths,
  noteDeletedBlobs,
  pruneSyncQueue,
  type LocalVaultFile,
  type TrackedRow,
} from '../ground/index.ts'
import { isUnreplaced, type ProtectionReplacementIntent } from '../protection-replacements.ts'
import type { RunDecisions } from './run-decisions.ts'
import type { RunEligibility } from './eligibility.ts'
import { holdLocalDeletions } from './hold-local-deletions.ts'
import { failureCodeOf, throwIfCanceled } from './failure-code.ts'
import { isBlobGone, uploadFile, type Upload } from './upload-file.ts'
import { protectedBlobs } from './protected-blobs.ts'
import { reportProgress } from './pull-context.ts'
import { hashSyncPath } from './sync-path-hash.ts'
import type { PushAuditEntry, PushResult } from './types.ts'

const QUEUE_LIFETIME_MS = 60 * 60_000
const QUEUE_ATTEMPTS = 5

export interface PushOptions {
  db: Scope
  fs: FileApi
  vaultDir: string
  vaultKey: Uint8Array
  client: BlobTransport
  vaultId: string
  /** The files that the scan after the pull has found. */
  files: readonly LocalVaultFile[]
  /** The hashes of these files by path. */
  localHashes: ReadonlyMap<string, string>
  /** All tracked files of the vault, after the pull. */
  rows: readonly TrackedRow[]
  decisions: RunDecisions
  replacementIntents: readonly ProtectionReplacementIntent[]
  ambiguousRenameDeletePaths: ReadonlySet<string>
  quarantinedPaths: readonly string[]
  folderRenameByPath: ReadonlyMap<string, FolderRename>
  eligibility: RunEligibility
  onProgress?(progress: SyncRunProgress): void
  signal?: AbortSignal
  audit: PushAuditEntry[]
}

export async function pushLocalChanges(options: PushOptions): Promise<PushResult> {
  const { db, vaultKey, client, vaultId, files, eligibility, onProgress, signal, audit } = options
  if (vaultKey.length !== 32) throw new Error('vaultKey must be 32 bytes')
  const fileByPath = new Map(files.map((file) => [file.path, file]))
  const rows = new Map(options.rows.map((row) => [row.file_path, row]))
  const { toUpload, locallyDeleted } = diffLocalHashes(options.rows, options.localHashes)
  const chosen = new Set(toUpload.map(({ path }) => path))
  const retried = [...rows.values()]
    .filter(({ sync_status, file_path }) => sync_status === 'pending_upload' && !chosen.has(file_path))
    .map(({ file_path }) => file_path)
    .filter((path) => fileByPath.has(path))
    .sort()
  for (const path of retried) chosen.add(path)
  const changes = [...toUpload, ...retried.map((path) => ({ path, action: 'update' as const }))]

  const quarantined = new Set(options.quarantinedPaths)
  const areKeys = ({ path }: { path: string }) => Number(isProtectionManifestPath(path))
  const isNamesake = (path: string) =>
    !isLockedFilePath(path) && fileByPath.has(path) && fileByPath.has(otherFormPath(path))
  /** New notes with the names of those that were protected since the last run. */
  const namesakes = new Set(
    options.replacementIntents.flatMap((intent) =>
      intent.deletedPaths.filter((path) => isNamesake(path) && isUnreplaced(intent, rows.get(path))),
    ),
  )
  const isLate = (change: { path: string }) => areKeys(change) || Number(namesakes.has(change.path))
  // Keys that move come after all that they open, so that the other devices know what has stayed behind.
  const uploads = changes.filter(({ path }) => !quarantined.has(path)).sort((a, b) => isLate(a) - isLate(b))
  const result: PushResult = {
    uploaded: [],
    deleted: [],
    failed: changes
      .filter(({ path }) => quarantined.has(path))
      .map(({ path, action }) => ({ path, action, code: 'rename_target_conflict' })),
    unchanged: files.length - changes.length,
    declinedDeletes: [],
  }
  const forget = (path: string) =>
    db.transaction(async (scope) => {
      await deleteSyncStateRow(scope, path, vaultId)
      await clearSyncQueuePath(scope, path, vaultId)
    })
  async function deleteFromCloud(row: TrackedRow): Promise<void> {
    // The blob may still be used under another name.
    if (!(await hasOtherName(db, row))) {
      await client.deleteBlob(row.blob_id, row.remote_version, signal).catch(async (error: unknown) => {
        if (!(await isBlobGone(client, row.blob_id, error, signal))) throw error
      })
      await noteDeletedBlobs(db, vaultId, [row.blob_id])
    }
    await forget(row.file_path)
  }
  /** The service keeps all versions of a file, and these have protected words. Returns why they are still there. */
  async function retire(row: TrackedRow): Promise<Upload | null> {
    const unsent = result.failed.find(({ path }) => path === otherFormPath(row.file_path))
    if (unsent) return { ok: false, code: unsent.code }
    try {
      await protectedBlobs.add(db, vaultId, [row.blob_id])
      await deleteFromCloud(row)
      return null
    } catch (error) {
      throwIfCanceled(signal)
      return { ok: false, code: failureCodeOf(error) }
    }
  }
  const deletions: string[] = []
  for (const path of locallyDeleted) {
    const row = rows.get(path)!
    const isDeclined = quarantined.has(path) || eligibility.skipsLocalDeletion(path)
    // The cloud never had it, or has it where this device does not follow: there is nothing to decide.
    const isUnknown = !isDeclined && (row.remote_version === 0 || eligibility.hasMovedAway(row))
    if (isUnknown) await forget(path)
    if (isDeclined || isUnknown) result.declinedDeletes.push(path)
    else deletions.push(path)
  }

  function note(path: string, action: PushAuditEntry['action'], reason: string, blobId: string) {
    const row = rows.get(path)
    audit.push({
      pathHash: hashSyncPath(path),
      blobId,
      action,
      reason,
      previousHash: row?.local_hash ?? null,
      currentHash: fileByPath.get(path)?.hash ?? null,
      previousRemoteVersion: row?.remote_version ?? null,
      sourcePhase: 'push-local-to-remote',
    })
  }

  // The keys of a protected folder go after all that they open.
  deletions.sort((a, b) => areKeys({ path: a }) - areKeys({ path: b }))
  const gate = await holdLocalDeletions(options, deletions, files.length + locallyDeleted.length)
  const count = reportProgress('push', uploads.length + locallyDeleted.length, onProgress)
  for (const path of result.declinedDeletes) count(path)

  await pruneSyncQueue(db, vaultId, QUEUE_LIFETIME_MS, QUEUE_ATTEMPTS)
  const waiting = new Set([...chosen, ...locallyDeleted])
  // The pull has settled the others.
  for (const path of await listQueuedPaths(db, vaultId))
    if (!waiting.has(path)) await clearSyncQueuePath(db, path, vaultId)
  const renamed = await listQueuedRenamePaths(db, vaultId)
  const failedUploads = new Set(result.failed.map(({ path }) => path))
  let lostConnection = false
  for (const { path, action } of uploads) {
    throwIfCanceled(signal)
    const row = rows.get(path)
    const file = fileByPath.get(path)!
    let reason = 'hash_changed_from_sync_state'
    if (!row) reason = 'local_path_not_in_sync_state'
    else if (row.sync_status === 'pending_upload' && row.local_hash === file.hash) reason = 'pending_upload_retry'
    if (renamed.has(path)) reason = 'path_changed_preserving_blob'
    let upload: Upload = { ok: false, code: 'network' }
    if (!lostConnection)
      upload =
        (namesakes.has(path) && (await retire(row!))) || (await uploadFile(options, file, action, renamed.has(path)))
    if (upload.ok) result.uploaded.push({ path, blobId: upload.blobId, version: upload.version })
    else {
      result.failed.push({ path, action, code: upload.code })
      failedUploads.add(path)
      // The others would only wait for their timeouts; they stay changed, and the next run sends them.
      lostConnection ||= upload.code === 'network'
    }
    const blobId = upload.ok ? upload.blobId : (row?.blob_id ?? '')
    note(path, action === 'create' ? 'remote_create' : 'remote_update', reason, blobId)
    count(path)
  }

  async function areKeysNeeded(path: string): Promise<boolean> {
    const deleted = new Set(result.deleted.map((deletion) => deletion.path))
    const left = new Map(deletions.filter((other) => !deleted.has(other)).map((other) => [other, null]))
    return (
      filesLockedBelow(path, left).length > 0 || (await filesNeedingKeys(options.fs, options.vaultDir, path)).length > 0
    )
  }

  const isCommitted = (path: string) => fileByPath.has(path) && !failedUploads.has(path)
  const sent = lostConnection ? new Set<string>() : gate.select(isCommitted)
  const created = result.uploaded.flatMap(({ path }) => (rows.has(path) ? [] : path))
  const movedAway = movedIntoProtection(sent, created)
  const protectedPaths = [...sent].filter(
    (path) => !isLockedFilePath(path) && (movedAway.has(path) || isCommitted(otherFormPath(path))),
  )
  const blobIds = protectedPaths.map((path) => rows.get(path)!.blob_id)
  await protectedBlobs.add(db, vaultId, blobIds)
  for (const path of deletions) {
    throwIfCanceled(signal)
    count(path)
    const isSent = sent.has(path) && !(isProtectionManifestPath(path) && (await areKeysNeeded(path)))
    const row = isSent ? await getSyncStateRow(db, path, vaultId) : null
    if (!row) {
      result.declinedDeletes.push(path)
      continue
    }
    note(path, 'remote_delete', 'tracked_path_missing_from_local_manifest', row.blob_id)
    try {
      await deleteFromCloud(row)
      result.deleted.push({ path, blobId: row.blob_id })
    } catch (error) {
      throwIfCanceled(signal)
      const code = failureCodeOf(error)
      console.warn(`[sync] vault ${vaultId}: delete failed for ${path} (${code})`)
      await enqueueSyncQueue(db, { file_path: path, vault_id: vaultId, action: 'delete', payload: null })
      result.failed.push({ path, action: 'delete', code })
    }
  }
  if (!lostConnection) await protectedBlobs.erase(db, vaultId, client, signal)
  return result
}

async function hasOtherName(db: Scope, { blob_id, vault_id, file_path }: TrackedRow): Promise<boolean> {
  const others = 'SELECT 1 FROM sync_state WHERE blob_id = ? AND vault_id = ? AND file_path <> ? LIMIT 1'
  return (await db.query(others, [blob_id, vault_id, file_path])).length > 0
}
