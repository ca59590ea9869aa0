import { isBelow } from './path-text.ts'
import { hasControlCharacter, isWindowsStylePath, parseScopedVaultPath } from './vault-path.ts'

/** A sync path names a file within its vault, such as "/Projects/plan.md", alike on every device. */

export function normalizeSyncPath(path: string): string {
  if (typeof path !== 'string' || !path) throw new Error('Sync path is empty')
  if (hasControlCharacter(path)) throw new Error('Sync path contains control characters')
  if (/^(?:[A-Za-z]:[\\/]|\\\\|\/\/)/.test(path)) throw new Error('Sync path must be relative to the vault')
  const syncPath = path.startsWith('/') ? path : `/${path}`
  if (/\\|\/\/|\/$/.test(syncPath)) throw new Error('Sync path contains an ambiguous separator')
  if (/\/\.\.?(?:\/|$)/.test(syncPath)) throw new Error('Sync path escapes the vault')
  return syncPath
}

const RESERVED_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\..*)?$/i

/** Refuses names that cannot exist on Windows. */
export function assertPortableSyncPath(path: string): void {
  for (const segment of path.replace(/^\//, '').split('/')) {
    if (/[ .]$/.test(segment)) throw new Error('Sync path is not portable across platforms')
    if (RESERVED_NAME.test(segment)) throw new Error('Sync path contains a reserved file name')
    if (/[<>:"|?*]/.test(segment)) throw new Error('Sync path contains characters that are invalid on Windows')
  }
}

export function normalizeRootedSyncPath(root: string, path: string): string {
  const syncPath = normalizeSyncPath(path)
  if (isWindowsStylePath(root)) assertPortableSyncPath(syncPath)
  return syncPath
}

/** Equal for names that are one where case or Unicode form do not count. */
export const foldPathText = (text: string): string => text.normalize('NFC').toLowerCase()

/** Two sync paths with one key would be one file on some devices. */
export const pathIdentityKey = (path: string): string => foldPathText(normalizeSyncPath(path))

/** Refuses a path that would be the same file as an earlier one on some devices. */
export function assertNoPortableCollisions(paths: Iterable<string>): void {
  const seen = new Map<string, string>()
  for (const path of paths) {
    const syncPath = normalizeSyncPath(path)
    const key = foldPathText(syncPath)
    const first = seen.get(key)
    if (first === undefined) seen.set(key, syncPath)
    else if (first !== syncPath) throw new Error(`Sync paths collide across platforms: ${first} and ${syncPath}`)
  }
}

/** The sync path of an absolute path below the root; "/" for the root itself. */
export function toVaultRelativePath(root: string, path: string): string {
  const base = parseScopedVaultPath(root).value
  const { value } = parseScopedVaultPath(path)
  if (value === base) return '/'
  if (!isBelow(value, base)) throw new Error('Rename path is outside the connected vault.')
  return normalizeSyncPath(value.slice(base === '/' ? 0 : base.length))
}

export function toAbsoluteVaultPath(root: string, path: string): string {
  const { value, scoped } = parseScopedVaultPath(root)
  const below = path === '' || path === '/' ? '' : normalizeRootedSyncPath(root, path)
  const absolute = below ? value.replace(/\/$/, '') + below : value
  return scoped ? absolute.slice(1) : absolute
}
