import { isBelow } from './path-text.ts'
/**
 * One canonical form for the absolute paths that are compared, locked or stored: forward slashes, no "." or "..",
 * no closing slash; Windows paths in lower case, since case makes no difference there.
 */

const CONTROL = /[\u0000-\u001F\u007F-\u009F]/
const DRIVE = /^[A-Za-z]:(?=[\\/]|$)/

export const hasControlCharacter = (text: string) => CONTROL.test(text)
export const isWindowsStylePath = (path: string) => DRIVE.test(path) || path.includes('\\')

export interface ParsedVaultPath {
  value: string
  windows: boolean
}

export function parseVaultPath(path: string): ParsedVaultPath {
  if (!path || hasControlCharacter(path)) throw new Error('Vault path is invalid')
  const windows = isWindowsStylePath(path)
  const text = path.replaceAll('\\', '/')
  const drive = DRIVE.exec(text)?.[0].toLowerCase() ?? ''
  if (!drive && !text.startsWith('/')) throw new Error('Vault path must be absolute')
  const segments: string[] = []
  for (const segment of text.slice(drive.length).split('/')) {
    if (segment === '' || segment === '.') continue
    if (segment !== '..') segments.push(windows ? segment.toLocaleLowerCase() : segment)
    else if (segments.pop() === undefined) throw new Error('Vault path escapes its root')
  }
  return { value: [drive, ...segments].join('/') || '/', windows }
}

export function canonicalizeVaultPath(path: string): string {
  return parseVaultPath(path).value
}

export interface ScopedVaultPath {
  value: string
  /** The path was written without its leading slash, and paths built from it are too. */
  scoped: boolean
}

export function parseScopedVaultPath(path: string): ScopedVaultPath {
  const scoped = !DRIVE.test(path) && !/^[\\/]/.test(path)
  return { value: canonicalizeVaultPath(scoped ? `/${path}` : path), scoped }
}

export type PathRelation = 'same' | 'inside' | 'contains' | 'disjoint'

/** Returns how the first path relates to the second, for example that it is inside. */
export function comparePaths(first: string, second: string): PathRelation {
  const [one, other] = [parseVaultPath(first), parseVaultPath(second)]
  if (one.windows !== other.windows) return 'disjoint'
  if (one.value === other.value) return 'same'
  if (isBelow(one.value, other.value)) return 'inside'
  return isBelow(other.value, one.value) ? 'contains' : 'disjoint'
}

export type BindingPathConflict =
  | { ok: true }
  | { ok: false; code: 'remote_already_bound' | 'path_conflict'; conflictingPath: string }

/** May the folder be bound to the remote vault, beside the bindings (folder to remote vault) that exist? */
export function checkBindingPathConflict(
  path: string,
  remoteVaultId: string,
  connections: ReadonlyMap<string, string>,
): BindingPathConflict {
  for (const [folder, boundVaultId] of connections) {
    const relation = comparePaths(path, folder)
    if (boundVaultId === remoteVaultId) {
      if (relation !== 'same') return { ok: false, code: 'remote_already_bound', conflictingPath: folder }
    } else if (relation !== 'disjoint') {
      return { ok: false, code: 'path_conflict', conflictingPath: folder }
    }
  }
  return { ok: true }
}
