import { isLockedFilePath, otherFormPath } from '#shared/paths/index.ts'
import { noteDeletedBlobs } from '../ground/index.ts'
import { protectedBlobs } from './protected-blobs.ts'
import type { PullPlan, VaultMutationContext } from './types.ts'

/** Notes what the cloud has deleted, so that an old version of it is no news, and which notes no trash may keep readable. */
export async function rememberDeletions(
  { db, vaultId }: VaultMutationContext,
  { localDeletionPlans, remoteDeletes }: PullPlan,
  localFiles: ReadonlyMap<string, string>,
): Promise<void> {
  const deleted = localDeletionPlans.filter(({ tombstoneVerified }) => tombstoneVerified)
  const deletedIds = deleted.map(({ remoteBlobId }) => remoteBlobId)
  await noteDeletedBlobs(db, vaultId, deletedIds)
  const readable = remoteDeletes.filter(({ path }) => !isLockedFilePath(path) && localFiles.has(otherFormPath(path)))
  const readableIds = readable.map(({ blobId }) => blobId)
  await protectedBlobs.add(db, vaultId, readableIds)
}
