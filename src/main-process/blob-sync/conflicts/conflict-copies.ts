import { randomUUID } from 'node:crypto'
import { pathDirName, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { ancestorOf } from '#shared/sync/file-metadata.ts'
import { stagePulledWrite, SyncPullRecoveryRequiredError } from '../changes/index.ts'
import { contentHash, getSyncStateRow, type SyncStateRow, upsertSyncStateRow } from '../ground/index.ts'
import type { PullWriteMutation, VaultMutationContext } from '../run/types.ts'
import { commitWrite } from './commit-write.ts'
import { conflictCopyName, conflictCopyNameParts } from './conflict-copy-name.ts'

const MOST_NAMES = 50

interface PreservedVersion {
  originalPath: string
  content: Uint8Array
  /** The blob that the conflict is about. */
  blobId: string
  version: number
}

/** The copy is a file of its own, which the cloud doesn't have yet. */
const newFileRow = (context: VaultMutationContext, path: string, content: Uint8Array): SyncStateRow => ({
  file_path: path,
  vault_id: context.vaultId,
  blob_id: randomUUID(),
  local_version: 1,
  remote_version: 0,
  local_hash: contentHash(content),
  last_synced_at: null,
  sync_status: 'pending_upload',
  wrapped_dek: null,
  remote_head: null,
  ancestor_content: ancestorOf(path, content),
})

/** Keeps the content beside the file that it lost its place to, unless an equal copy lies there. */
export async function createConflictCopy(
  context: VaultMutationContext,
  preserved: PreservedVersion,
): Promise<{ path: string; isNew: boolean }> {
  const { originalPath, content } = preserved
  const existing = await findExistingConflictCopy(context, originalPath, content)
  if (existing) {
    if (!(await getSyncStateRow(context.db, existing, context.vaultId)))
      await upsertSyncStateRow(context.db, newFileRow(context, existing, content))
    return { path: existing, isNew: false }
  }

  const now = Date.now()
  for (let attempt = 0; attempt < MOST_NAMES; attempt++) {
    const path = conflictCopyName(originalPath, now + attempt * 1000)
    const row = newFileRow(context, path, content)
    const mutation = await writeCopy(context, preserved, row)
    if (!mutation) continue
    const failure = 'A conflict copy was published but its sync identity could not be committed.'
    await commitWrite(context, mutation, row, failure)
    return { path, isNew: true }
  }
  throw new SyncPullRecoveryRequiredError('Could not reserve a conflict-copy path after repeated local races.')
}

async function writeCopy(
  context: VaultMutationContext,
  { content, blobId, version }: PreservedVersion,
  row: SyncStateRow,
): Promise<PullWriteMutation | null> {
  const { db, fs, vaultDir } = context
  const absolute = toAbsoluteVaultPath(vaultDir, row.file_path)
  if (await fs.exists(absolute)) return null
  // An earlier copy of this name was deleted here, and the cloud still has it.
  if (await getSyncStateRow(db, row.file_path, row.vault_id)) return null
  await fs.mkdir(pathDirName(absolute))
  return stagePulledWrite(context, {
    path: row.file_path,
    content,
    expected: { exists: false, hash: null },
    desiredPostimageHash: row.local_hash,
    remoteBlobId: blobId,
    remoteVersion: version,
    dbEffect: {
      kind: 'state_upsert',
      path: row.file_path,
      vaultId: row.vault_id,
      localHash: row.local_hash,
      blobId: row.blob_id,
      remoteVersion: row.remote_version,
      syncStatus: row.sync_status,
    },
  })
}

async function findExistingConflictCopy(
  { fs, vaultDir, signal }: VaultMutationContext,
  originalPath: string,
  content: Uint8Array,
): Promise<string | null> {
  const { folder, prefix, suffix } = conflictCopyNameParts(originalPath)
  const hash = contentHash(content)
  const entries = await fs.readdir(toAbsoluteVaultPath(vaultDir, folder.slice(0, -1))).catch(() => [])
  for (const { name, isDirectory, size } of entries) {
    if (isDirectory || size !== content.length || !name.startsWith(prefix) || !name.endsWith(suffix)) continue
    signal?.throwIfAborted()
    const bytes = await fs.readFileBytes(toAbsoluteVaultPath(vaultDir, folder + name)).catch(() => null)
    if (bytes && contentHash(bytes) === hash) return folder + name
  }
  return null
}
