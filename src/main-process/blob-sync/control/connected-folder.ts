import { sameSyncRoot } from '#shared/sync/binding/index.ts'
import type { BindingEndpoint } from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import { inspectSyncRoot } from '../../vault/files/index.ts'
import { readPreference, vaultListKey, writePreference } from '../stored-list.ts'

class ReplacedFolderError extends Error {
  override readonly name = 'ReplacedFolderError'
}

/**
 * Throws if the folder is another one than was connected, for example a backup in its place: what it lacks would be
 * deleted on all devices. Remembers the folder when it is new.
 */
export async function assertConnectedFolder(db: Scope, { localPath, remoteVaultId }: BindingEndpoint): Promise<void> {
  const key = vaultListKey('folder', remoteVaultId)
  const now = await inspectSyncRoot(localPath)
  const identity = await readPreference(db, key)
  if (!identity) await writePreference(db, key, now.identity)
  // A folder that was moved is the same.
  else if (!sameSyncRoot({ ...now, identity }, now)) throw new ReplacedFolderError('folder-replaced')
}
