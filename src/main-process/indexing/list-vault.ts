import { readdirSync, statSync, type Dirent } from 'node:fs'
import { isAccessDenied } from '../vault/files/access-denied.ts'
import { removeOldSave } from '../vault/files/interrupted-saves.ts'
import {
  forwardSlashPath,
  isProtectionManifestPath,
  isVaultContentFile,
  PROTECTED_FOLDER_MANIFEST_NAME,
  withoutClosingSlashes,
} from '#shared/paths/index.ts'
import { isHiddenName } from '../vault/ignored-paths.ts'

/** A list for each field: between threads, a few long lists are copied many times quicker than their entries one by one. */
export interface ListedPiece {
  paths: string[]
  kinds: number[]
  modified: number[]
  created: number[]
  sizes: number[]
}

const ENTRIES_IN_A_PIECE = 1000
const emptyPiece = (): ListedPiece => ({ paths: [], kinds: [], modified: [], created: [], sizes: [] })

export const FILE = 0
const FOLDER = 1
export const PROTECTED_FOLDER = 2

/** A link may lead anywhere or nowhere, a file may go while its folder is read, or be closed to the user: the rest counts. */
function statusOf(entry: Dirent, path: string) {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch (error) {
    if (entry.isSymbolicLink() || isAccessDenied(error)) return undefined
    throw error
  }
}

function entriesOf(folder: string): Dirent[] | undefined {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    // Such as the lost+found of a disk.
    if (isAccessDenied(error)) return []
    throw error
  }
}

/** Without a pause, and so only for a worker. */
export function listVault(root: string, excludedNames: readonly string[], tell: (piece: ListedPiece) => void): void {
  const excluded = new Set(excludedNames)
  const isKept = (name: string) => (name === '.yorv' || !name.startsWith('.')) && !excluded.has(name)
  let piece = emptyPiece()

  function list(folder: string, entries: readonly Dirent[]): void {
    for (const entry of entries) {
      const isDirectory = entry.isDirectory()
      const path = `${folder}/${entry.name}`
      if (!isKept(entry.name) || !(isDirectory || isVaultContentFile(entry.name))) {
        removeOldSave(path)
        continue
      }
      const status = statusOf(entry, path)
      // A pipe or a folder under a note's name cannot be read as one.
      if (!status || (isDirectory ? !status.isDirectory() : !status.isFile())) continue
      const inside = isDirectory ? entriesOf(path) : null
      if (inside === undefined) continue
      piece.paths.push(forwardSlashPath(path))
      piece.kinds.push(
        !inside ? FILE : inside.some(({ name }) => name === PROTECTED_FOLDER_MANIFEST_NAME) ? PROTECTED_FOLDER : FOLDER,
      )
      piece.modified.push(status.mtime.getTime())
      piece.created.push(status.birthtime.getTime())
      piece.sizes.push(status.size)
      if (piece.paths.length === ENTRIES_IN_A_PIECE) {
        tell(piece)
        piece = emptyPiece()
      }
      if (inside) list(path, inside)
    }
  }

  list(withoutClosingSlashes(root), readdirSync(root, { withFileTypes: true }))
  tell(piece)
}

/** The files in these folders that no list shows: of other kinds, but not hidden ones nor those in excluded folders. */
export function countUnlisted(folders: readonly string[], excludedNames: readonly string[]): number {
  let count = 0
  // Grows while it is read; a folder may be given beside the one that holds it.
  const all = new Set(folders)
  for (const folder of all) {
    for (const entry of entriesOf(folder) ?? []) {
      const { name } = entry
      if (isHiddenName(name, excludedNames)) continue
      if (entry.isDirectory()) all.add(`${folder}/${name}`)
      else if (entry.isFile() && !isVaultContentFile(name) && !isProtectionManifestPath(name)) count++
    }
  }
  return count
}
