import type { Scope } from '../../database/types.ts'
import { readLocalPathState, SyncPullRecoveryRequiredError } from '../changes/index.ts'
import { getSyncStateRow, remoteRenameApplies, type RemoteRenameApply } from '../ground/index.ts'
import type { VaultMutationContext } from './types.ts'

interface RecoveryContext extends Pick<VaultMutationContext, 'fs' | 'vaultDir' | 'vaultId'> {
  db: Scope
  /** No change of a file is left open. Then a file that lies at its new name counts as moved by the user. */
  isReviewed: boolean
}

/**
 * Retires what an interrupted run has noted of its renames, each of which must provably have happened or be undone.
 * While one of them is neither, all notes stay and no run begins.
 */
export async function recoverRemoteRenameApplies(
  context: RecoveryContext,
  applies: readonly RemoteRenameApply[],
): Promise<void> {
  for (const apply of applies) {
    if (apply.expectedSourceExists === undefined) {
      throw new SyncPullRecoveryRequiredError(
        'A legacy remote rename intent requires selective recovery before sync can continue.',
      )
    }
    if (!(await isSettled(context, apply))) {
      throw new SyncPullRecoveryRequiredError(
        'A remote rename intent is not provably committed and requires selective recovery.',
      )
    }
  }
  try {
    const ids = applies.map(({ id }) => id)
    await remoteRenameApplies.remove(context.db, context.vaultId, ids)
  } catch (error) {
    throw new SyncPullRecoveryRequiredError(
      'A committed remote rename intent could not be retired during restart recovery.',
      { cause: error },
    )
  }
}

async function isSettled(
  { db, fs, vaultDir, vaultId, isReviewed }: RecoveryContext,
  { oldPath, newPath, blobId, expectedSourceHash }: RemoteRenameApply,
): Promise<boolean> {
  const [oldRow, newRow] = await Promise.all([
    getSyncStateRow(db, oldPath, vaultId),
    getSyncStateRow(db, newPath, vaultId),
  ])
  // The row moves in one transaction after the file did; what was typed into the file since does not matter.
  if (oldRow?.blob_id !== blobId) return newRow?.blob_id === blobId
  if (isReviewed) return true
  const source = await readLocalPathState(fs, vaultDir, oldPath)
  return source.exists && source.hash === expectedSourceHash
}
