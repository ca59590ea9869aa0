import { foldPathText, isLockedFilePath, otherFormPath } from '#shared/paths/index.ts'
import type { ManifestEntry } from '#shared/sync/service/index.ts'
import type { TrackedRow } from '../ground/index.ts'
import type { Planner } from './plan-remote-file.ts'
import type { PullOptions } from './pull-context.ts'
import { stateOfHash } from './pull-plan.ts'
import type { PullPlan } from './types.ts'

/** Whether the user has changed or renamed the file here, and the cloud doesn't know it yet. */
export const hasWaitingEdit = ({ localFiles }: PullOptions, { sync_status, file_path }: TrackedRow): boolean =>
  sync_status === 'pending_upload' && localFiles.has(file_path)

/** Returns a function that tells whether the file of a name is protected by now, here or in the cloud. */
export function createLockCheck({ localFiles }: PullOptions, plan: PullPlan): (path: string) => boolean {
  let locked: Set<string> | undefined
  return (path) => {
    locked ??= new Set([...localFiles.keys(), ...plan.liveRemotePaths].filter(isLockedFilePath).map(foldPathText))
    return locked.has(foldPathText(otherFormPath(path)))
  }
}

/**
 * Whether a file that the cloud no longer has is uploaded as a new one. If another device has protected it, this would
 * make it readable again, so its deletion is planned, and the user is asked.
 */
export function isUploadedAnew({ options, isLocked }: Pick<Planner, 'options' | 'isLocked'>, row: TrackedRow): boolean {
  const remotePath = options.localRenamePaths.get(row.file_path) ?? row.file_path
  return hasWaitingEdit(options, row) && !(row.remote_version > 0 && isLocked(remotePath))
}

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
