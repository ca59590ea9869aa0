import { readFileSync, realpathSync, statSync } from 'node:fs'
import { isAbsolute, join, parse } from 'node:path'
import { canonicalizeVaultPath } from '#shared/paths/index.ts'
import { errorCode } from '#shared/result.ts'
import { sameSyncRoot, type SyncRoot } from '#shared/sync/binding/index.ts'

const LONGEST_PATH = 4096

/** Each backup of a vault holds this file with a number of its own, relative to the vault. */
export const BACKUP_MARK = '.yorv/from-backup'

/**
 * A folder into which a backup was unpacked is another one than before. Otherwise sync would take what the backup lacks for
 * deleted, and delete it on all devices.
 */
function backupIn(folder: string): string {
  try {
    return /^\d{1,20}$/.exec(readFileSync(join(folder, BACKUP_MARK), 'utf8'))?.[0] ?? ''
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return ''
    throw error
  }
}

function look(path: string) {
  const real = realpathSync.native(path)
  if (parse(real).root === real) throw new Error('invalid_sync_root')
  const status = statSync(real, { bigint: true })
  if (!status.isDirectory()) throw new Error('unstable_sync_root')
  return { real, identity: `desktop:${status.dev}:${status.ino}:${status.birthtimeNs}${backupIn(real)}` }
}

export async function inspectSyncRoot(path: string): Promise<SyncRoot> {
  if (typeof path !== 'string' || path.length > LONGEST_PATH || path.includes('\0') || !isAbsolute(path)) {
    throw new Error('invalid_sync_root')
  }
  const first = look(path)
  const second = look(path)
  if (first.real !== second.real || first.identity !== second.identity) throw new Error('unstable_sync_root')
  return { canonicalPath: canonicalizeVaultPath(first.real), identity: first.identity }
}

/** Whether this is still the folder at its path. Throws if there is none. */
export function isSyncRootInPlace(root: SyncRoot): boolean {
  const { real, identity } = look(root.canonicalPath)
  return sameSyncRoot({ canonicalPath: canonicalizeVaultPath(real), identity }, root)
}
