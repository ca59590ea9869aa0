import type { AskBrainScope } from '#core/ask-brain/index.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { extractWikilinks } from '#shared/markdown/index.ts'
import { forwardSlashPath, isAtOrBelow, pathBaseName, pathBelow, withoutNoteSuffix } from '#shared/paths/index.ts'

export type AskScopeChoice = 'note' | 'folder' | 'global'

const wikiLinkKey = (text: string): string =>
  withoutNoteSuffix(pathBaseName(forwardSlashPath(text)))
    .trim()
    .toLowerCase()

/** A map for each list of notes, since creating one takes a moment in a large vault. */
const maps = new WeakMap<readonly NoteRecord[], Map<string, string>>()

function pathsByKey(notes: readonly NoteRecord[]): Map<string, string> {
  let paths = maps.get(notes)
  if (!paths) {
    paths = new Map()
    for (const { path, name, isDirectory } of notes)
      if (!isDirectory) for (const text of [name, path]) paths.set(wikiLinkKey(text), path)
    maps.set(notes, paths)
  }
  return paths
}

/** The notes that a text links to, each once. A folder in a link says nothing here. */
export function resolveWikiLinkPaths(text: string, notes: readonly NoteRecord[]): string[] {
  const targets = extractWikilinks(text).map(({ name }) => name.split('#')[0]!.trim())
  if (!targets.some(Boolean)) return []
  const paths = pathsByKey(notes)
  return [...new Set(targets.flatMap((target) => (target && paths.get(wikiLinkKey(target))) || []))]
}

/** Null without a folder, and for what lies at the root of a disk. */
export function parentFolderOf(path: string): string | null {
  const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'))
  return end > 0 ? path.slice(0, end) : null
}

/** How the folder is called inside its vault. */
export function folderDisplayName(folder: string | null, vaultPath: string | null): string | null {
  if (!folder) return null
  const [path, vault] = [forwardSlashPath(folder), forwardSlashPath(vaultPath ?? '')]
  if (!vault || !isAtOrBelow(path, vault)) return pathBaseName(path)
  return pathBelow(path, vault) || pathBaseName(vault) || 'Vault'
}

export function askScopeKey(scope: AskBrainScope): string {
  if (scope.mode === 'notes') return `notes:${scope.notePaths.join('|')}`
  return scope.mode === 'folder' ? `folder:${scope.folderPath}` : 'global'
}
