import { existsSync, mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { vaultGone } from '#shared/notes/index.ts'
import { isPathInside } from '../is-path-inside.ts'

let getVaultPath = (): string | null => null

/** From now on the folder that this names is only made by callers that ask for just that. */
export function keepVaultFolder(getPath: () => string | null): void {
  getVaultPath = getPath
}

/** Where the vault is missing, its disk is, or it has another name now: a new one in its place would take in notes that nobody finds. */
export function createMissingFolders(folder: string): void {
  if (existsSync(folder)) return
  const vault = getVaultPath()
  if (vault && isPathInside(folder, vault) && !existsSync(vault)) throw vaultGone()
  mkdirSync(folder, { recursive: true })
}

/** As asked for by itself: this may be the vault. */
export function createFolder(folder: string): void {
  const vault = getVaultPath()
  if (vault && resolve(folder) === resolve(vault)) mkdirSync(folder, { recursive: true })
  else createMissingFolders(folder)
}
