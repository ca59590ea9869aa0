import type { Scope } from '../../database/types.ts'
import type { PushOptions } from './push-local-changes.ts'
import type { RunDecisions } from './run-decisions.ts'
import type { PullPlan } from './types.ts'

const shouldHoldLocalToCloudDeletions = (count: number, total: number) =>
  count > 0 && (count >= 20 || (total > 0 && count / total >= 0.5))

/**
 * Asks about notes that were protected here while another device renamed them. Under the new name they can still be read,
 * in the cloud and there.
 */
export async function holdProtectedNotes(
  plan: PullPlan,
  { db, vaultId, decisions }: { db: Scope; vaultId: string; decisions: RunDecisions },
): Promise<void> {
  const paths = plan.protectedHere.map(({ path }) => path)
  await decisions.hold('local-to-cloud', paths)
  for (const { path, blobId, version } of plan.protectedHere) {
    const change = 'UPDATE sync_state SET remote_version = ? WHERE file_path = ? AND vault_id = ? AND blob_id = ?'
    await db.run(change, [version, path, vaultId, blobId])
  }
  const held = decisions.byPath('local-to-cloud')
  const unasked = paths.filter((path) => !held.has(path))
  plan.quarantinedPaths.push(...unasked)
  if (unasked.length > 0) plan.nextCursor = undefined
}

/**
 * Holds back the deletions that the user must decide on. What remains is chosen once the uploads are done, since a
 * protected note goes only after its sealed file has arrived.
 */
export async function holdLocalDeletions(
  { decisions, eligibility, localHashes, replacementIntents, ambiguousRenameDeletePaths }: PushOptions,
  deletions: readonly string[],
  total: number,
): Promise<{ select(isCommitted: (path: string) => boolean): Set<string> }> {
  // When the new file was moved or deleted since, the old one's deletion is like any other. A new file that sync leaves
  // out is still there, and other devices keep the old one.
  const isThere = (path: string) => localHashes.has(path) || eligibility.skipsLocalScan(path)
  const replacements = replacementIntents.filter(({ createdPaths }) => createdPaths.every(isThere))
  const decided = decisions.byPath('local-to-cloud')
  const replaced = new Set(
    replacements.flatMap(({ deletedPaths }) => deletedPaths).filter((path) => !decided.has(path)),
  )
  const candidates = deletions.filter((path) => !replaced.has(path))
  const undecided = candidates.filter((path) => !decided.has(path))
  const mustHold =
    decided.size > 0 ||
    candidates.some((path) => ambiguousRenameDeletePaths.has(path)) ||
    shouldHoldLocalToCloudDeletions(candidates.length, total)
  const held = new Set(mustHold ? undecided : [])
  await decisions.hold('local-to-cloud', [...held])

  return {
    select(isCommitted) {
      const done = replacements.filter(({ createdPaths }) => createdPaths.every(isCommitted))
      const replacedByUpload = new Set(done.flatMap(({ deletedPaths }) => deletedPaths))
      const isSent = (path: string) => {
        if (replaced.has(path)) return replacedByUpload.has(path)
        const decision = decided.get(path)
        return decision ? decisions.requestedAction(decision) === 'propagate-deletion' : !held.has(path)
      }
      return new Set(deletions.filter(isSent))
    },
  }
}
