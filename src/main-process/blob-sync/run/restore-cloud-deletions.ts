import { quarantinePath, readLocalPathState } from '../changes/index.ts'
import { clearSyncQueuePath, deleteSyncStateRow } from '../ground/index.ts'
import type { RunDecisions } from './run-decisions.ts'
import type { PlannedDeletion, PullPlan, VaultMutationContext } from './types.ts'

/**
 * Forgets files that were deleted in the cloud but that the user wants to keep, so that the push uploads them as new
 * ones. If the user has changed such a file since, sync asks again.
 */
export async function restoreCloudDeletions(
  { db, fs, vaultDir, vaultId, signal }: VaultMutationContext,
  plan: PullPlan,
  deletions: readonly PlannedDeletion[],
  localFiles: ReadonlyMap<string, string>,
  decisions: RunDecisions,
): Promise<void> {
  for (const deletion of deletions) {
    const { logicalPath, expectedLocalExists, expectedLocalHash } = deletion
    const current = await readLocalPathState(fs, vaultDir, logicalPath, signal)
    const isSame = current.exists === expectedLocalExists && current.hash === expectedLocalHash
    if (isSame && localFiles.get(logicalPath) === (expectedLocalHash ?? undefined)) {
      await db.transaction(async (scope) => {
        await deleteSyncStateRow(scope, logicalPath, vaultId)
        await clearSyncQueuePath(scope, logicalPath, vaultId)
      })
      continue
    }
    quarantinePath(plan, logicalPath)
    await decisions.hold('cloud-to-local', [
      { ...deletion, expectedLocalExists: current.exists, expectedLocalHash: current.hash },
    ])
  }
}
