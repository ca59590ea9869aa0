import { relative, sep } from 'node:path'
import { isProtectionManifestPath, isVaultContentFile } from '#shared/paths/index.ts'
import { isPathInside } from './is-path-inside.ts'

export const DEFAULT_EXCLUDED_FOLDERS = '.git, node_modules, .obsidian'

/** Returns the folder names in the setting's text. */
export const excludedFolderNames = (setting: string): string[] =>
  setting
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean)

/** Files and folders with such a name don't belong to the vault. */
export const isHiddenName = (name: string, excludedNames: readonly string[]): boolean =>
  name.startsWith('.') || excludedNames.includes(name)

/** The index may still contain notes whose folder was excluded later. */
export function createExcludedCheck(vault: string, setting: string): (path: string) => boolean {
  const names = new Set(excludedFolderNames(setting))
  return (path) =>
    relative(vault, path)
      .split(sep)
      .some((name) => names.has(name))
}

/**
 * Which entries of a vault are never reported; sync's own temporary files are hidden, too. The names above the vault
 * don't count: the user may have opened one below a folder of such a name.
 */
export function createIgnoreRules(vault: string, excludedNames: readonly string[]) {
  const isIgnoredName = (name: string) => isHiddenName(name, excludedNames)

  return {
    isIgnored: (name: string, isDirectory: boolean): boolean =>
      isIgnoredName(name) || !(isDirectory || isVaultContentFile(name) || isProtectionManifestPath(name)),
    /** Files of other kinds, which links and embeds may name. */
    isUnlisted: (name: string): boolean =>
      !isIgnoredName(name) && !isVaultContentFile(name) && !isProtectionManifestPath(name),
    isEligible(path: string): boolean {
      if (path === vault || !isPathInside(path, vault)) return false
      return !relative(vault, path).split(sep).some(isIgnoredName)
    },
  }
}
