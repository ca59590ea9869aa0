import { existsSync, lstatSync, mkdirSync, readdirSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { diskAway, vaultGone } from '#shared/notes/note-text.ts'
import { isPathInside } from '../is-path-inside.ts'
import { isDiskAway } from './inner-disks.ts'
import { deadLink } from './path-aliases.ts'

let getVaultPath = (): string | null => null

/** From now on, the folder that this returns is created only by callers that ask for exactly this folder. */
export function keepVaultFolder(getPath: () => string | null): void {
  getVaultPath = getPath
}

/**
 * If the vault is missing, its disk was taken out or the folder was renamed. A new folder in its place would take in notes
 * that nobody finds. The same holds for a folder of the vault that is a disk of its own, even if it exists.
 */
export function createMissingFolders(folder: string): void {
  if (isDiskAway(folder)) throw diskAway()
  if (existsSync(folder)) return
  const vault = getVaultPath()
  if (vault && isPathInside(folder, vault) && !existsSync(vault)) throw vaultGone()
  let nearest = folder
  while (!lstatSync(nearest, { throwIfNoEntry: false })) nearest = dirname(nearest)
  // Its disk may have been taken out.
  if (!existsSync(nearest)) throw deadLink(nearest)
  mkdirSync(folder, { recursive: true })
}

/** For callers that ask for exactly this folder, which may be the vault. */
export function createFolder(folder: string): void {
  const vault = getVaultPath()
  if (vault && resolve(folder) === resolve(vault)) mkdirSync(folder, { recursive: true })
  else createMissingFolders(folder)
}

/** A disk that was taken out leaves an empty folder, or none. */
export const isVaultThere = (vault: string): boolean => existsSync(vault) && readdirSync(vault).length > 0
