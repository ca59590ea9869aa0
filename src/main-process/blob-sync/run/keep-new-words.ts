import { newWordsIn, StoredText } from '#shared/notes/index.ts'
import { otherFormPath, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import { isSyncTextFile } from '#shared/sync/file-metadata.ts'
import { rewriteNote } from '../../vault/note-texts/index.ts'
import { clearSyncQueuePath, deleteSyncStateRow, getSyncStateRow, type SyncStateRow } from '../ground/index.ts'
import { leaveOut } from './hold-cloud-deletions.ts'
import type { PullPlan, VaultMutationContext } from './types.ts'

/**
 * Another device has protected notes in which somebody has written here. Their older words must not stay readable until the
 * user decides. So only the new ones stay in the notes, which the push uploads as new files. Returns their paths.
 */
export async function keepNewWords(
  { db, vaultDir, vaultId }: VaultMutationContext,
  plan: PullPlan,
  localFiles: ReadonlyMap<string, string>,
): Promise<Set<string>> {
  const arriving = new Set(plan.downloaded.map(({ path }) => path).filter((path) => !localFiles.has(path)))
  /** An older locked note of the same name doesn't have the words of the deleted one. */
  const isNewSince = async (locked: string, { last_synced_at }: SyncStateRow) => {
    const row = localFiles.has(locked) ? await getSyncStateRow(db, locked, vaultId) : null
    return arriving.has(locked) || (row?.remote_version === 1 && (row.last_synced_at ?? 0) > (last_synced_at ?? 0))
  }
  const kept = new Set<string>()
  for (const {
    logicalPath: path,
    expectedLocalExists,
    expectedLocalHash,
    tombstoneVerified,
  } of plan.localDeletionPlans) {
    if (!tombstoneVerified || !expectedLocalExists || !isSyncTextFile(path)) continue
    const row = await getSyncStateRow(db, path, vaultId)
    const isEdited = row && (row.local_hash !== expectedLocalHash || row.sync_status === 'pending_upload')
    if (!isEdited || row.ancestor_content === null || !(await isNewSince(otherFormPath(path), row))) continue
    const older = new StoredText(row.ancestor_content).text
    const note = toAbsoluteVaultPath(vaultDir, path)
    const words = await rewriteNote(note, (text) => newWordsIn(text, older) || null).catch((error) => {
      console.warn('[sync] the older words of a protected note could not be taken out:', error)
      return null
    })
    // Without new words, the user decides.
    if (words === null) continue
    await db.transaction(async (scope) => {
      await deleteSyncStateRow(scope, path, vaultId)
      await clearSyncQueuePath(scope, path, vaultId)
    })
    kept.add(path)
  }
  leaveOut(plan, (path) => kept.has(path))
  // The other device has left the new words that it knew of in a note of the same name.
  for (const conflict of plan.conflicts) {
    const row = await getSyncStateRow(db, conflict.path, vaultId)
    const isReplaced = row && row.blob_id !== conflict.blobId && row.ancestor_content !== null
    if (isReplaced && (await isNewSince(otherFormPath(conflict.path), row)))
      conflict.protectedText = row.ancestor_content!
  }
  return kept
}
