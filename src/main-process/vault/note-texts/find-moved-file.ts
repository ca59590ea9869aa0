import { type Dirent, readdirSync } from 'node:fs'
import { extname, join } from 'node:path'
import { keepTurnShort } from '../files/index.ts'
import { DEFAULT_EXCLUDED_FOLDERS, excludedFolderNames, isHiddenName } from '../ignored-paths.ts'

const excludedNames = excludedFolderNames(DEFAULT_EXCLUDED_FOLDERS)

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    // Deleted meanwhile, or the user may not read it.
    return []
  }
}

/**
 * Returns where another program has moved or renamed a file of the vault: the watcher reports that too late for a save
 * that is under way. All files of the same kind are compared, since no name needs to stay.
 */
export async function findMovedFile(
  vault: string,
  path: string,
  isThatFile: (candidate: string) => boolean,
): Promise<string | null> {
  const kind = extname(path)
  // The loop adds the folders that it finds.
  const folders = [vault]
  for (const folder of folders) {
    for (const entry of entriesOf(folder)) {
      if (isHiddenName(entry.name, excludedNames)) continue
      const found = join(folder, entry.name)
      if (entry.isDirectory()) folders.push(found)
      else if (extname(entry.name) === kind) {
        await keepTurnShort()
        if (isThatFile(found)) return found
      }
    }
    await keepTurnShort()
  }
  return null
}
