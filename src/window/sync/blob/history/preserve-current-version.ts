import { getRuntimeAdapters } from '#core/runtime/index.ts'
import { isAtOrBelow, toVaultRelativePath } from '#shared/paths/index.ts'
import { openVaultPath } from '../../account/open-vault.ts'
import { syncSessionStore } from '../../account/index.ts'

const NOT_PRESERVED = 'Yorv could not preserve the current version before restoring.'
const LEFT_OUT =
  'This note is left out of sync, so its current text would be lost. Include its folder in sync, or copy the note, then restore again.'

/**
 * Has the service take in what a file holds, so that nothing is lost when another text replaces it. Throws what to tell
 * the user when it did not.
 */
export async function preserveCurrentVersion(path: string): Promise<void> {
  const { syncing, lastSyncResult: earlier, runSync } = syncSessionStore.getState()
  if (syncing) throw new Error('Wait for the current sync to finish before restoring a revision.')
  await runSync()
  const { lastSyncResult: result } = syncSessionStore.getState()
  // An older result says nothing about what the file holds now.
  if (!result || result === earlier) throw new Error(NOT_PRESERVED)
  if (!result.ok) throw new Error(result.error || NOT_PRESERVED)
  const syncPath = toVaultRelativePath(openVaultPath() ?? '', path)
  if ([...result.pull.failed, ...result.push.failed].some((failure) => failure.path === syncPath))
    throw new Error(NOT_PRESERVED)
  const { local, deletionInferenceBlocked } = result.eligibility
  const leftOut = [...local.skipped, ...local.incompleteSubtrees, ...deletionInferenceBlocked]
  if (leftOut.some((skip) => isAtOrBelow(syncPath, skip.path)) && (await getRuntimeAdapters().fs.exists(path)))
    throw new Error(LEFT_OUT)
}
