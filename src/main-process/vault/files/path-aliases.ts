import { readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { errorCode } from '#shared/result.ts'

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
