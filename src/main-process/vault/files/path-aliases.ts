import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { errorCode } from '#shared/result.ts'
import { isOnNetwork } from './mounts.ts'

const MOST_LINKS = 16

export const deadLink = (path: string) => new Error(`This link leads nowhere: ${basename(path)}`)

function linkTarget(path: string): string | null {
  try {
    return readlinkSync(path)
  } catch (error) {
    // EINVAL: the entry is no link.
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'EINVAL') return null
    throw error
  }
}

/**
 * Where a path of a local disk leads to a network disk, if a link in it does. Nothing on that disk is touched, since it may
 * not answer.
 */
export function findNetworkPlace(path: string, depth = 0): string | null {
  if (isOnNetwork(path)) return path
  const folder = dirname(path)
  if (folder === path || depth > MOST_LINKS) return null
  const place = findNetworkPlace(folder, depth)
  if (place !== null) return join(place, basename(path))
  if (!lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) return null
  return findNetworkPlace(resolve(folder, readlinkSync(path)), depth + 1)
}

function resolveAlias(path: string, depth: number): string {
  if (depth > MOST_LINKS) throw new Error('file_access_alias_limit')
  let candidate = path
  for (;;) {
    const rest = path.slice(candidate.length)
    try {
      return join(realpathSync.native(candidate), rest)
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error
      const target = linkTarget(candidate)
      if (target !== null) {
        const folder = realpathSync.native(dirname(candidate))
        return join(resolveAlias(resolve(folder, target), depth + 1), rest)
      }
      if (dirname(candidate) === candidate) throw error
      candidate = dirname(candidate)
    }
  }
}

/**
 * The absolute path, and the same with all links resolved; the entry need not exist yet.
 * Synchronous, since this runs before and after every wait for a lock and takes microseconds.
 */
export function resolvePathAliases(path: string): [lexical: string, real: string] {
  const lexical = resolve(path)
  return [lexical, resolveAlias(lexical, 0)]
}
