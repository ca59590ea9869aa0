import { readdirSync, statSync, type Dirent } from 'node:fs'
import { forwardSlashPath, isVaultContentFile, PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'

/** A list for each field: between threads, a few long lists are copied many times quicker than their entries one by one. */
export interface VaultListing {
  /** Each ends with a NUL, which no name holds. */
  paths: string
  kinds: Uint8Array
  modified: Float64Array
  created: Float64Array
  sizes: Float64Array
}

export const FILE = 0
export const FOLDER = 1
export const PROTECTED_FOLDER = 2

/** A link may lead anywhere or nowhere, and a file may go while its folder is read: neither must hide the rest. */
function statusOf(entry: Dirent, path: string) {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch (error) {
    if (entry.isSymbolicLink()) return undefined
    throw error
  }
}

function entriesOf(folder: string): Dirent[] | undefined {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** Without a pause, and so only for a worker. */
export function listVault(root: string, excludedNames: readonly string[]): VaultListing {
  const excluded = new Set(excludedNames)
  const isKept = (name: string) => (name === '.yorv' || !name.startsWith('.')) && !excluded.has(name)
  let paths = ''
  const kinds: number[] = []
  const modified: number[] = []
  const created: number[] = []
  const sizes: number[] = []

  function list(folder: string, entries: readonly Dirent[]): void {
    for (const entry of entries) {
      const isDirectory = entry.isDirectory()
      if (!isKept(entry.name) || !(isDirectory || isVaultContentFile(entry.name))) continue
      const path = `${folder}/${entry.name}`
      const status = statusOf(entry, path)
      // A pipe or a folder under a note's name cannot be read as one.
      if (!status || (isDirectory ? !status.isDirectory() : !status.isFile())) continue
      const inside = isDirectory ? entriesOf(path) : null
      if (inside === undefined) continue
      paths += `${path}\0`
      kinds.push(!inside ? FILE : inside.some(({ name }) => name === PROTECTED_FOLDER_MANIFEST_NAME) ? PROTECTED_FOLDER : FOLDER)
      modified.push(status.mtime.getTime())
      created.push(status.birthtime.getTime())
      sizes.push(status.size)
      if (inside) list(path, inside)
    }
  }

  list(root.replace(/[\\/]+$/, ''), readdirSync(root, { withFileTypes: true }))
  return {
    paths: forwardSlashPath(paths),
    kinds: new Uint8Array(kinds),
    modified: new Float64Array(modified),
    created: new Float64Array(created),
    sizes: new Float64Array(sizes),
  }
}
