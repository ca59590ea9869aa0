import {
  forwardSlashPath,
  isProtectionManifestPath,
  isVaultContentFile,
  withoutClosingSlashes,
} from '#shared/paths/index.ts'
import { removeOldSave } from '../vault/files/interrupted-saves.ts'
import { isHiddenName } from '../vault/ignored-paths.ts'
import { askDisk, isDiskSlow } from './ask-disk.ts'
import { entriesOf, type Entry, type Found, listFolder, lookAt, nameOf, timesOf } from './look-at.ts'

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

/** Only for a worker, since it hardly pauses. */
export async function listVault(
  root: string,
  excludedNames: readonly string[],
  tell: (piece: ListedPiece) => void,
): Promise<void> {
  const excluded = new Set(excludedNames)
  const isKept = (name: string) => (name === '.yorv' || !name.startsWith('.')) && !excluded.has(name)
  let piece = emptyPiece()

  function isListed(entry: Entry): boolean {
    const name = nameOf(entry)
    if (isKept(name) && (entry.isDirectory || isVaultContentFile(name))) return true
    removeOldSave(entry.path)
    return false
  }

  async function lookInto(entries: readonly Entry[]): Promise<Found[]> {
    const found = (await askDisk(entries.filter(isListed), lookAt, (helper) => helper.lookAt)).filter(
      (one) => one !== null,
    )
    if (!isDiskSlow()) return found
    for (const folder of found) {
      if (!folder.inside) continue
      folder.contents = lookInto(folder.inside)
      // It is awaited later, and fails then.
      folder.contents.catch(() => {})
    }
    return found
  }

  async function list(found: readonly Found[]): Promise<void> {
    for (const { path, kind, modified, created, size, inside, contents } of found) {
      piece.paths.push(forwardSlashPath(path))
      piece.kinds.push(kind)
      piece.modified.push(modified)
      piece.created.push(created)
      piece.sizes.push(size)
      if (piece.paths.length === ENTRIES_IN_A_PIECE) {
        tell(piece)
        piece = emptyPiece()
      }
      if (inside) await list(await (contents ?? lookInto(inside)))
    }
  }

  await list(await lookInto(listFolder(withoutClosingSlashes(root))))
  tell(piece)
}

/** The files in these folders that no list shows: of other kinds, but not hidden ones nor those in excluded folders. */
export function countUnlisted(folders: readonly string[], excludedNames: readonly string[]): number {
  let count = 0
  // Grows while it is read; a folder may be given beside the one that holds it.
  const all = new Set(folders)
  for (const folder of all) {
    for (const entry of entriesOf(folder) ?? []) {
      const name = nameOf(entry)
      if (isHiddenName(name, excludedNames)) continue
      if (entry.isDirectory) all.add(entry.path)
      else if (entry.isFile && !isVaultContentFile(name) && !isProtectionManifestPath(name)) count++
    }
  }
  return count
}

export const timesOfFiles = (paths: readonly string[]) => askDisk(paths, timesOf, (helper) => helper.timesOf)
