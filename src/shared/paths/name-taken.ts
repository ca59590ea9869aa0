import { pathBaseName } from './path-text.ts'

interface Names {
  exists(path: string): Promise<boolean>
  isSameFile?(path: string, other: string): Promise<boolean>
  lookAlikes?(path: string): string[]
}

/**
 * Whether another file than `own` has this name, or one that looks the same: other programs may have written "が" or "ü"
 * as two characters.
 */
export async function isNameTaken(files: Names, path: string, own?: string): Promise<boolean> {
  const name = pathBaseName(path)
  const folder = path.slice(0, -name.length)
  const spellings = [name, name.normalize('NFC'), name.normalize('NFD')].map((spelling) => folder + spelling)
  for (const other of new Set([...spellings, ...(files.lookAlikes?.(path) ?? [])])) {
    // On some disks a name that differs only in letter case is still the same file.
    if (other !== own && (await files.exists(other)) && !(own && (await files.isSameFile?.(own, other)))) return true
  }
  return false
}
