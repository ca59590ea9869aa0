import { type Dirent, readdirSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import { keepTurnShort } from '../files/index.ts'
import { DEFAULT_EXCLUDED_FOLDERS, excludedFolderNames, isHiddenName } from '../ignored-paths.ts'

const excludedNames = excludedFolderNames(DEFAULT_EXCLUDED_FOLDERS)

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    // Gone meanwhile, or closed to the user.
    return []
  }
}

/**
 * Where another program has moved a file of the vault: into another folder, by renaming one above it, or to another name
 * beside its old one. The watcher hears of that too late for a save that is on its way.
 */
export async function findMovedFile(
  vault: string,
  path: string,
  isThatFile: (candidate: string) => boolean,
): Promise<string | null> {
  const [oldFolder, name, kind] = [dirname(path), basename(path), extname(path)]
  // Grows while it is read.
  const folders = [vault]
  for (const folder of folders) {
    for (const entry of entriesOf(folder)) {
      if (isHiddenName(entry.name, excludedNames)) continue
      const found = join(folder, entry.name)
      if (entry.isDirectory()) folders.push(found)
      else if (entry.name === name || (folder === oldFolder && extname(entry.name) === kind)) {
        await keepTurnShort()
        if (isThatFile(found)) return found
      }
    }
    await keepTurnShort()
  }
  return null
}
