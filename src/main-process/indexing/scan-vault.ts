import type { ScannedEntry } from '#shared/channels/watcher.ts'
import { keepTurnShort } from '../vault/files/index.ts'
import { FILE, type listVault, PROTECTED_FOLDER } from './list-vault.ts'
import { callJobs } from './worker-jobs.ts'

/** In a worker: a cold or distant disk may take long over each file, and the window reads its rows meanwhile. */
const lister = callJobs<{ listVault: typeof listVault }>('list-vault', null, ['listVault'])

const ENTRIES_AT_ONCE = 1000

/** Lists the folders and vault files below a folder, each folder right before its contents. */
export async function recursiveScan(
  folder: string,
  excludedNames: readonly string[] = ['node_modules'],
): Promise<ScannedEntry[]> {
  const { paths, kinds, modified, created, sizes } = await lister.listVault(folder, excludedNames)
  const found: ScannedEntry[] = []
  for (let at = 0, from = 0; at < kinds.length; at++) {
    if (at % ENTRIES_AT_ONCE === 0) await keepTurnShort()
    const path = paths.slice(from, paths.indexOf('\0', from))
    from += path.length + 1
    const entry: ScannedEntry = {
      name: path.slice(path.lastIndexOf('/') + 1),
      path,
      isDirectory: kinds[at] !== FILE,
      modified: new Date(modified[at]!),
      created: new Date(created[at]!),
      size: sizes[at]!,
    }
    if (kinds[at] === PROTECTED_FOLDER) entry.protected = true
    found.push(entry)
  }
  return found
}
