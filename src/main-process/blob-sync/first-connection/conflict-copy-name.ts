import { normalizeSyncPath, pathIdentityKey } from '#shared/paths/index.ts'
import { conflictCopyNameParts } from '../conflicts/conflict-copy-name.ts'
import { isSyncPath } from '../moved-path.ts'

const LONGEST_COUNTER = 100
const HASH_DIGITS = 12

/** What stands before and after the hash and the counter. */
function copyNameParts(path: string, split?: typeof splitAtLastDot): [start: string, end: string] {
  const { folder, prefix, suffix } = conflictCopyNameParts(path, split)
  return [`${folder}${prefix}local `, suffix]
}

/** Connections that were begun by an earlier version have copies with such names. */
function splitAtLastDot(name: string): [stem: string, extension: string] {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
}

/** Whether a first connection could have given the local version of `source` this name. */
export function isConflictCopyName(source: string, candidate: string): boolean {
  if (!isSyncPath(source) || !isSyncPath(candidate)) return false
  return [copyNameParts(source), copyNameParts(source, splitAtLastDot)].some(
    ([start, end]) =>
      candidate.startsWith(start) &&
      candidate.endsWith(end) &&
      /^[0-9a-f]{12}(?:-(?:[2-9]|[1-9]\d+))?$/i.test(candidate.slice(start.length, -end.length)),
  )
}

/** Returns a free name for the local version of a file that differs in the cloud, or null if there is none. */
export function reserveConflictCopyPath(path: string, localHash: string, reservedKeys: Set<string>): string | null {
  const [start, end] = copyNameParts(normalizeSyncPath(path))
  for (let counter = 1; counter <= LONGEST_COUNTER; counter++) {
    const suffix = counter === 1 ? '' : `-${counter}`
    const copy = start + localHash.slice(0, HASH_DIGITS) + suffix + end
    const key = pathIdentityKey(copy)
    if (reservedKeys.has(key)) continue
    reservedKeys.add(key)
    return copy
  }
  return null
}
