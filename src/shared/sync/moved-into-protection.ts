import { isLockedFilePath, otherFormPath, pathBaseName } from '#shared/paths/index.ts'

/**
 * Who moves a note into a protected folder deletes its file and creates a locked one of its name. Returns the new paths of
 * such notes by their old ones. Notes that were protected in their place are left out.
 */
export function movedIntoProtection(deleted: Iterable<string>, created: Iterable<string>): Map<string, string> {
  const locked = new Map<string, string>()
  for (const path of created) if (isLockedFilePath(path)) locked.set(pathBaseName(otherFormPath(path)), path)
  const moved = new Map<string, string>()
  for (const path of locked.size > 0 ? deleted : []) {
    const target = locked.get(pathBaseName(path))
    if (target && target !== otherFormPath(path)) moved.set(path, target)
  }
  return moved
}
