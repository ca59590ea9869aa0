import { existsSync, lstatSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { isAbsolute, join, parse } from 'node:path'
import { canonicalizeVaultPath } from '#shared/paths/index.ts'
import { sameSyncRoot, type SyncRoot } from '#shared/sync/binding/index.ts'

const LONGEST_PATH = 4096

/** Each backup of a vault holds this file, which is empty. In a folder into which one was unpacked, it gets a number. */
export const BACKUP_MARK = '.yorv/from-backup'

/**
 * A folder into which a backup was unpacked is another one than before, each time. Otherwise sync would take what the backup
 * lacks for deleted, and delete it on all devices.
 */
function unpackingIn(folder: string): string {
  const mark = join(folder, BACKUP_MARK)
  if (!existsSync(mark)) return ''
  const status = lstatSync(mark)
  // A vault of somebody else may have a link there.
  if (!status.isFile()) return ''
  const known = /^\d{1,20}$/.exec(readFileSync(mark, 'utf8'))
  if (known) return known[0]
  const now = String(Date.now())
  try {
    writeFileSync(mark, now)
    return now
  } catch {
    // On a disk that only allows reading, the file stays as it is.
    return String(Math.floor(status.ctimeMs))
  }
}

function look(path: string) {
  const real = realpathSync.native(path)
  if (parse(real).root === real) throw new Error('invalid_sync_root')
  const status = statSync(real, { bigint: true })
  if (!status.isDirectory()) throw new Error('unstable_sync_root')
  return { real, identity: `desktop:${status.dev}:${status.ino}:${status.birthtimeNs}` }
}

/** Tells whether a path still leads to the same folder, whatever is in it. */
export async function inspectFolder(path: string): Promise<SyncRoot> {
  if (typeof path !== 'string' || path.length > LONGEST_PATH || path.includes('\0') || !isAbsolute(path)) {
    throw new Error('invalid_sync_root')
  }
  const first = look(path)
  const second = look(path)
  if (first.real !== second.real || first.identity !== second.identity) throw new Error('unstable_sync_root')
  return { canonicalPath: canonicalizeVaultPath(first.real), identity: first.identity }
}

const withUnpacking = ({ canonicalPath, identity }: SyncRoot): SyncRoot => ({
  canonicalPath,
  identity: identity + unpackingIn(canonicalPath),
})

/** Sync compares these before it takes missing files for deleted. */
export const inspectSyncRoot = async (path: string): Promise<SyncRoot> => withUnpacking(await inspectFolder(path))

/** Whether this is still the folder at its path. Throws if there is none. */
export function isSyncRootInPlace(root: SyncRoot): boolean {
  const { real, identity } = look(root.canonicalPath)
  return sameSyncRoot(withUnpacking({ canonicalPath: canonicalizeVaultPath(real), identity }), root)
}
