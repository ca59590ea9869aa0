import { readdirSync, statSync, type Dirent } from 'node:fs'
import type { ScannedEntry } from '#shared/channels/watcher.ts'
import { forwardSlashPath, isVaultContentFile, PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths'
import { keepTurnShort } from '../vault/files/index.ts'

const errorCode = (error: unknown) => (error as NodeJS.ErrnoException).code

/** A link may lead anywhere or nowhere, and a file may go while its folder is read: neither must hide the rest. */
function statusOf(entry: Dirent, path: string) {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch (error) {
    if (entry.isSymbolicLink()) return undefined
    throw error
  }
}

const isKept = ({ name }: Dirent, excluded: ReadonlySet<string>) =>
  (name === '.yorv' || !name.startsWith('.')) && !excluded.has(name)

async function scan(
  folder: string,
  entries: readonly Dirent[],
  excluded: ReadonlySet<string>,
  found: ScannedEntry[],
): Promise<void> {
  for (const entry of entries) {
    const isDirectory = entry.isDirectory()
    if (!isKept(entry, excluded) || !(isDirectory || isVaultContentFile(entry.name))) continue
    // Asked for every file, this would take as long as looking at it.
    if (found.length % 16 === 0) await keepTurnShort()
    const path = `${folder}/${entry.name}`
    const status = statusOf(entry, path)
    // A pipe or a folder under a note's name cannot be read as one.
    if (!status || (isDirectory ? !status.isDirectory() : !status.isFile())) continue
    const listed: ScannedEntry = {
      name: entry.name,
      path: forwardSlashPath(path),
      isDirectory,
      modified: status.mtime,
      created: status.birthtime,
      size: status.size,
    }
    found.push(listed)
    if (!isDirectory) continue
    let inside: Dirent[]
    try {
      inside = readdirSync(path, { withFileTypes: true })
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error
      found.pop()
      continue
    }
    if (inside.some(({ name }) => name === PROTECTED_FOLDER_MANIFEST_NAME)) listed.protected = true
    await scan(path, inside, excluded, found)
  }
}

/** Lists the folders and vault files below a folder, each folder right before its contents. */
export async function recursiveScan(
  folder: string,
  excludedNames: readonly string[] = ['node_modules'],
): Promise<ScannedEntry[]> {
  const found: ScannedEntry[] = []
  const root = folder.replace(/[\\/]+$/, '')
  await scan(root, readdirSync(folder, { withFileTypes: true }), new Set(excludedNames), found)
  return found
}
