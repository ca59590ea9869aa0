import type { ManifestEntry } from '#shared/sync/service/index.ts'
import type { TrackedRow } from '../ground/index.ts'
import type { PullOptions } from './pull-context.ts'
import { stateOfHash } from './pull-plan.ts'
import type { PullPlan } from './types.ts'

/** Such a file is uploaded again instead of being deleted. */
export const hasWaitingEdit = ({ localFiles }: PullOptions, { sync_status, file_path }: TrackedRow): boolean =>
  sync_status === 'pending_upload' && localFiles.has(file_path)

/** The cloud has deleted a file. Whether that reaches the local one is decided for all deletions together. */
export function planDeletion(
  { localFiles }: PullOptions,
  plan: PullPlan,
  row: TrackedRow,
  tombstone: ManifestEntry | undefined,
): void {
  const expected = stateOfHash(localFiles.get(row.file_path))
  plan.locallyDeleted.push(row.file_path)
  plan.localDeletionPlans.push({
    logicalPath: row.file_path,
    expectedLocalExists: expected.exists,
    expectedLocalHash: expected.hash,
    remoteBlobId: row.blob_id,
    remoteVersion: tombstone?.version ?? row.remote_version,
    tombstoneVerified: tombstone !== undefined,
  })
  plan.stateDeletes.push({ path: row.file_path })
}
