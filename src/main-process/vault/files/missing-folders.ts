import { lstatSync, mkdirSync, opendirSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { diskAway, vaultGone } from '#shared/notes/note-text.ts'
import { isPathInside } from '../is-path-inside.ts'
import { isDiskAway } from './inner-disks.ts'
import { deadLink } from './path-aliases.ts'

/** Throws if the disk can't tell. */
const isThere = (path: string): boolean => statSync(path, { throwIfNoEntry: false }) !== undefined

/** Called before anything is written: beneath the place of a missing disk, it would vanish once the disk is back. */
export function assertDiskThere(path: string): void {
  if (isDiskAway(path)) throw diskAway()
}

/** Throws `diskAway`, `vaultGone`, or the error of a disk that can't tell. */
export function assertVaultThere(vault: string): void {
  assertDiskThere(vault)
  if (!isThere(vault)) throw vaultGone()
}

let getVaultPath = (): string | null => null

/** From now on, the folder that this returns is created only by callers that ask for exactly this folder. */
export function keepVaultFolder(getPath: () => string | null): void {
  getVaultPath = getPath
}

/** Node.js could do it at once, but would report a missing folder instead of a reached quota. */
function createBelow(nearest: string, folder: string): void {
  if (folder === nearest) return
  createBelow(nearest, dirname(folder))
  try {
    mkdirSync(folder)
  } catch (error) {
    // Somebody else may have created it meanwhile.
    if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw error
  }
}

/**
 * If the vault is missing, its disk was taken out or the folder was renamed. A new folder in its place would take in notes
 * that nobody finds. The same holds for a folder of the vault that is a disk of its own, even if it exists.
 */
export function createMissingFolders(folder: string): void {
  assertDiskThere(folder)
  if (isThere(folder)) return
  const vault = getVaultPath()
  if (vault && isPathInside(folder, vault)) assertVaultThere(vault)
  let nearest = folder
  while (!lstatSync(nearest, { throwIfNoEntry: false })) nearest = dirname(nearest)
  // Its disk may have been taken out.
  if (!isThere(nearest)) throw deadLink(nearest)
  createBelow(nearest, folder)
}

/** For callers that ask for exactly this folder, which may be the vault. */
export function createFolder(folder: string): void {
  const vault = getVaultPath()
  if (!vault || resolve(folder) !== resolve(vault)) return createMissingFolders(folder)
  assertDiskThere(folder)
  mkdirSync(folder, { recursive: true })
}

/** A disk that was taken out leaves an empty folder, or none. Throws if the disk can't tell. */
export function isVaultThere(vault: string): boolean {
  if (isDiskAway(vault) || !isThere(vault)) return false
  const folder = opendirSync(vault)
  try {
    return folder.readSync() !== null
  } finally {
    folder.closeSync()
  }
}
