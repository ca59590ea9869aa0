import type { Scope } from '../../database/types.ts'
import { SyncPullRecoveryRequiredError } from '../changes/index.ts'
import { getSyncStateRow, remoteRenameApplies, type RemoteRenameApply } from '../ground/index.ts'

/**
 * Retires what an interrupted run has noted of its renames. The recovery of that run has settled its files: one that lies
 * at its new name now counts as moved by the user. While it is unknown which file a rename was about, all notes stay and
 * no run begins.
 */
export async function recoverRemoteRenameApplies(
  db: Scope,
  vaultId: string,
  applies: readonly RemoteRenameApply[],
): Promise<void> {
  for (const { expectedSourceExists, oldPath, newPath, blobId } of applies) {
    if (expectedSourceExists === undefined) {
      throw new SyncPullRecoveryRequiredError(
        'A legacy remote rename intent requires selective recovery before sync can continue.',
      )
    }
    const rows = await Promise.all([oldPath, newPath].map((path) => getSyncStateRow(db, path, vaultId)))
    if (!rows.some((row) => row?.blob_id === blobId)) {
      throw new SyncPullRecoveryRequiredError(
        'A remote rename intent is not provably committed and requires selective recovery.',
      )
    }
  }
  try {
    const ids = applies.map(({ id }) => id)
    await remoteRenameApplies.remove(db, vaultId, ids)
  } catch (error) {
    throw new SyncPullRecoveryRequiredError(
      'A committed remote rename intent could not be retired during restart recovery.',
      { cause: error },
    )
  }
}
