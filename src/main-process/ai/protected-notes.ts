import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import {
  isLockedFilePath,
  isProtectionManifestPath,
  LOCKED_FILE_SUFFIX,
  PROTECTED_FOLDER_MANIFEST_NAME,
} from '#shared/paths/index.ts'

export const PROTECTED_NOTE_REFUSED = 'Protected notes are never sent to an AI service.'

/**
 * Returns whether a path of the vault is protected, by itself or by a folder above it: nothing of it may reach an AI
 * service or program. What it has seen of folders is remembered, so make one for each request.
 */
export function createProtectedCheck(vault: string, exists: (path: string) => boolean = existsSync) {
  const folders = new Map<string, boolean>()

  function isProtectedFolder(folder: string): boolean {
    if (folder.length <= vault.length) return false
    let isProtected = folders.get(folder)
    if (isProtected === undefined) {
      isProtected = exists(join(folder, PROTECTED_FOLDER_MANIFEST_NAME)) || isProtectedFolder(dirname(folder))
      folders.set(folder, isProtected)
    }
    return isProtected
  }

  return {
    isInProtectedFolder: (path: string): boolean => isProtectedFolder(dirname(path)),
    /**
     * Also true for the path that a note had before it was protected, since a search may just have found its words
     * there.
     */
    isProtected: (path: string): boolean =>
      isLockedFilePath(path) ||
      isProtectionManifestPath(path) ||
      isProtectedFolder(dirname(path)) ||
      exists(path + LOCKED_FILE_SUFFIX),
  }
}
