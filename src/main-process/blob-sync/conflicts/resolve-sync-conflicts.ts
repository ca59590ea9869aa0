import { pathDirName, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { decodeSyncText, isSyncTextFile } from '#shared/sync/file-metadata.ts'
import type { FileMetadataRecord } from '#shared/sync/service/index.ts'
import { mergeTextThreeWay } from '#shared/sync/text-merge/index.ts'
import { saveNoteEditors } from '../../vault/note-texts/index.ts'
import { orRequireRecovery, quarantinePath, stagePulledWrite, SyncPullRecoveryRequiredError } from '../changes/index.ts'
import {
  clearSyncQueuePath,
  contentHash,
  decryptContent,
  getSyncStateRow,
  type SyncStateRow,
  upsertSyncStateRow,
  wrappedDekOf,
} from '../ground/index.ts'
import { failureCodeOf, throwIfCanceled } from '../run/failure-code.ts'
import { hashSyncPath } from '../run/sync-path-hash.ts'
import type {
  ConflictResolution,
  LocalFileChange,
  PlannedConflict,
  RemoteDuplicate,
  ResolutionAuditEntry,
  ResolveSyncConflicts,
} from '../run/types.ts'
import { commitWrite } from './commit-write.ts'
import { ancestorOf, createConflictCopy } from './conflict-copies.ts'

type Context = Parameters<ResolveSyncConflicts>[0]

interface RemoteVersion {
  content: Uint8Array
  hash: string
  version: number
  wrappedDek: Uint8Array | null
}

const NOT_COMMITTED = {
  merge: 'An auto-merge was published but its sync state could not be committed.',
  remote: 'A remote conflict original was published but its sync state could not be committed.',
  local: 'A conflict copy was published but the canonical local state could not be committed.',
}

/**
 * Merges what two devices changed in different lines of one text. Of every other conflict one version keeps the name,
 * and the other becomes a copy beside it. What can't be settled is left to a later run.
 */
export const resolveSyncConflicts: ResolveSyncConflicts = async (context, plan, audit) => {
  const { client, signal } = context
  const conflictsResolved: ConflictResolution[] = []
  const autoMerged: string[] = []
  const localFileChanges: LocalFileChange[] = []

  const report = (path: string, entry: Omit<ResolutionAuditEntry, 'pathHash' | 'timestamp' | 'sourcePhase'>) =>
    audit.push({ pathHash: hashSyncPath(path), ...entry, timestamp: Date.now(), sourcePhase: 'resolve-conflicts' })

  /** False when the file has changed meanwhile. */
  async function settle(conflict: PlannedConflict): Promise<boolean> {
    const { path, blobId } = conflict
    const { db, fs, vaultDir, vaultId, keepBoth } = context
    const row = await getSyncStateRow(db, path, vaultId)
    const remote = await fetchRemote(context, conflict, row)
    const absolute = toAbsoluteVaultPath(vaultDir, path)
    await saveNoteEditors(absolute)
    const local = (await fs.exists(absolute)) ? await fs.readFileBytes(absolute) : null
    const localHash = local && contentHash(local)

    const rowOf = (hash: string, sync_status: 'synced' | 'pending_upload'): SyncStateRow => ({
      file_path: path,
      vault_id: vaultId,
      blob_id: blobId,
      local_version: (row?.local_version ?? 0) + (sync_status === 'pending_upload' || !row ? 1 : 0),
      remote_version: remote.version,
      local_hash: hash,
      last_synced_at: Date.now(),
      sync_status,
      wrapped_dek: remote.wrappedDek ?? row?.wrapped_dek ?? null,
      ancestor_content: ancestorOf(path, remote.content),
    })
    const publish = async (content: Uint8Array, next: SyncStateRow, failure: string): Promise<boolean> => {
      const mutation = await stagePulledWrite(context, {
        path,
        content,
        expected: { exists: local !== null, hash: localHash },
        desiredPostimageHash: next.local_hash,
        remoteBlobId: blobId,
        remoteVersion: remote.version,
        dbEffect: {
          kind: 'state_upsert',
          path,
          vaultId,
          localHash: next.local_hash,
          blobId,
          remoteVersion: next.remote_version,
          syncStatus: next.sync_status,
        },
      })
      if (mutation) await commitWrite(context, mutation, next, failure)
      return mutation !== null
    }
    const publishRemote = async (): Promise<boolean> => {
      if (!(await publish(remote.content, rowOf(remote.hash, 'synced'), NOT_COMMITTED.remote))) return false
      localFileChanges.push({ path, action: 'changed', source: 'download' })
      return true
    }

    if (!local || !localHash) {
      await fs.mkdir(pathDirName(absolute))
      return publishRemote()
    }
    if (localHash === remote.hash) {
      // An upload whose answer was lost, or the same change on both sides.
      await db.transaction(async (scope) => {
        await upsertSyncStateRow(scope, rowOf(remote.hash, 'synced'))
        await clearSyncQueuePath(scope, path, vaultId)
      })
      return true
    }

    const texts = isSyncTextFile(path) ? [decodeSyncText(local), decodeSyncText(remote.content)] : []
    const [localText = null, remoteText = null] = texts
    const isText = localText !== null && remoteText !== null
    if (isText && !keepBoth) {
      const { merged, content } = mergeTextThreeWay(row?.ancestor_content ?? '', localText, remoteText)
      if (merged) {
        const bytes = new TextEncoder().encode(content)
        const next = rowOf(contentHash(bytes), 'pending_upload')
        if (next.local_hash === localHash) await upsertSyncStateRow(db, next)
        else if (await publish(bytes, next, NOT_COMMITTED.merge))
          localFileChanges.push({ path, action: 'changed', source: 'auto_merge' })
        else return false
        autoMerged.push(path)
        report(path, {
          operation: 'same_path_conflict',
          reason: 'text_auto_merge',
          action: 'auto_merge_upload_canonical',
          canonicalBlobId: blobId,
          canonicalVersion: remote.version,
          result: 'pending_upload',
        })
        console.log(`[sync] auto-merged conflict for ${path}`)
        return true
      }
    }

    const keepsLocal = !isText && !keepBoth && (await isNewer(context, absolute, conflict.metadata))
    const copy = await createConflictCopy(context, {
      originalPath: path,
      content: keepsLocal ? remote.content : local,
      blobId,
      version: remote.version,
    })
    if (copy.isNew) localFileChanges.push({ path: copy.path, action: 'added', source: 'conflict_copy' })
    if (keepsLocal)
      await orRequireRecovery(NOT_COMMITTED.local, () => upsertSyncStateRow(db, rowOf(localHash, 'pending_upload')))
    else if (!(await publishRemote())) return false

    const created = keepsLocal
      ? { reason: 'binary_local_newer', action: 'remote_conflict_copy_local_original' }
      : {
          reason: isText ? 'unsafe_text_conflict' : 'canonical_remote_newer',
          action: 'local_conflict_copy_remote_original',
        }
    report(path, {
      operation: 'same_path_conflict',
      ...(copy.isNew ? created : REUSED),
      canonicalBlobId: blobId,
      canonicalVersion: remote.version,
      result: keepsLocal ? 'pending_upload' : 'synced',
    })
    conflictsResolved.push({
      originalPath: path,
      conflictCopyPath: copy.path,
      originalKept: keepsLocal ? 'local' : 'remote',
      fileKind: isText ? 'text' : 'binary',
      deduped: !copy.isNew,
    })
    return true
  }

  async function preserveDuplicate(duplicate: RemoteDuplicate): Promise<void> {
    const { path, blobId, version, canonicalBlobId, canonicalVersion } = duplicate
    const content = await duplicate.content.read()
    const copy = await createConflictCopy(context, { originalPath: path, content, blobId, version })
    if (copy.isNew) localFileChanges.push({ path: copy.path, action: 'added', source: 'conflict_copy' })
    await client.deleteBlob(blobId, version, signal)
    report(path, {
      operation: 'duplicate_remote_path',
      ...(copy.isNew ? { reason: 'duplicate_remote_same_path', action: 'duplicate_remote_conflict_copy' } : REUSED),
      canonicalBlobId,
      canonicalVersion,
      otherBlobId: blobId,
      otherVersion: version,
      result: 'preserved_copy',
    })
    conflictsResolved.push({
      originalPath: path,
      conflictCopyPath: copy.path,
      originalKept: 'remote',
      fileKind: ancestorOf(path, content) === null ? 'binary' : 'text',
      deduped: !copy.isNew,
    })
  }

  /** One failure holds nobody else up, but the run must not end as if there had been none. */
  async function attempt(what: string, path: string, work: () => Promise<void>, onFailure: (code: string) => void) {
    throwIfCanceled(signal)
    try {
      await work()
    } catch (error) {
      if (error instanceof SyncPullRecoveryRequiredError) throw error
      throwIfCanceled(signal)
      console.error(`[sync] ${what} failed for ${path}:`, error)
      onFailure(failureCodeOf(error))
    }
  }

  for (const conflict of plan.conflicts) {
    const { path } = conflict
    await attempt(
      'conflict resolution',
      path,
      async () => {
        if (!(await settle(conflict))) quarantinePath(plan, path)
      },
      (code) => quarantinePath(plan, path, code),
    )
  }
  const failDuplicate = (path: string) => (code: string) => {
    if (!plan.failed.some((failure) => failure.path === path && failure.code === code)) plan.failed.push({ path, code })
  }
  for (const duplicate of plan.remoteDuplicates) {
    const { path } = duplicate
    await attempt('remote duplicate preservation', path, () => preserveDuplicate(duplicate), failDuplicate(path))
  }
  for (const { path, blobId, version } of plan.remoteDuplicateDeletes) {
    const remove = () => client.deleteBlob(blobId, version, signal)
    await attempt('redundant remote duplicate cleanup', path, remove, failDuplicate(path))
  }
  return { conflictsResolved, autoMerged, localFileChanges }
}

const REUSED = { reason: 'same_content_conflict_copy_exists', action: 'existing_conflict_copy_reused' }

async function fetchRemote(
  { client, vaultKey, signal }: Context,
  { path, blobId, remoteVersion, remoteContent, wrappedDek, metadata }: PlannedConflict,
  row: SyncStateRow | null,
): Promise<RemoteVersion> {
  if (remoteContent) {
    const { hash } = remoteContent
    return { content: await remoteContent.read(), hash, version: remoteVersion, wrappedDek: wrappedDek ?? null }
  }
  const blob = await client.downloadBlob(blobId, signal)
  const known = row?.wrapped_dek && { wrappedDek: Buffer.from(row.wrapped_dek).toString('base64') }
  const record = metadata ?? { path, ...known }
  const content = decryptContent(vaultKey, record, blob.ciphertext)
  return { content, hash: contentHash(content), version: blob.version, wrappedDek: wrappedDekOf(record) }
}

async function isNewer({ fs }: Context, absolute: string, metadata?: FileMetadataRecord): Promise<boolean> {
  const info = await fs.stat(absolute).catch(() => null)
  return info !== null && info.modified.getTime() > (metadata?.modifiedAt ?? 0)
}
