import type { ScannedEntry } from '#shared/channels/watcher.ts'
import type { countUnlisted, ListedPiece, listVault, timesOfFiles } from './list-vault.ts'
import { FILE, PROTECTED_FOLDER } from './look-at.ts'
import { callJobs } from '#desktop/worker-jobs.ts'

/** In a worker: a cold or distant disk may take long over each file, and the window reads its rows meanwhile. */
const lister = callJobs<{
  listVault: typeof listVault
  countUnlisted: typeof countUnlisted
  timesOfFiles: typeof timesOfFiles
}>('list-vault', null, ['listVault', 'countUnlisted', 'timesOfFiles'])

/** The worker takes as long to start as to list 10,000 notes; it can do that while the window boots. */
export const prepareScan = lister.prepare

export const countUnlistedFiles = lister.countUnlisted

/** For each path null if there is no file, or only a link. */
export const readFileTimes = lister.timesOfFiles

const entriesOf = ({ paths, kinds, modified, created, sizes }: ListedPiece): ScannedEntry[] =>
  paths.map((path, at) => {
    const entry: ScannedEntry = {
      name: path.slice(path.lastIndexOf('/') + 1),
      path,
      isDirectory: kinds[at] !== FILE,
      modified: new Date(modified[at]!),
      created: new Date(created[at]!),
      size: sizes[at]!,
    }
    if (kinds[at] === PROTECTED_FOLDER) entry.protected = true
    return entry
  })

/** Hands over the folders and vault files below a folder piece by piece, each folder right before its contents. */
export const recursiveScan = (
  folder: string,
  take: (entries: ScannedEntry[]) => void,
  excludedNames: readonly string[] = ['node_modules'],
): Promise<void> => lister.listVault(folder, excludedNames, (piece) => take(entriesOf(piece)))
