import { stat } from 'node:fs/promises'
import { foldPathText, forwardSlashPath, pathBaseName, pathDirName } from '#shared/paths/index.ts'
import type { VaultWatch } from './open-watch.ts'

interface Place {
  vault: string
  /** The note with the link or embed. */
  notePath: string | null
  /** Knows the names of all files. */
  opened: Promise<Pick<VaultWatch, 'findUnlisted' | 'listFolders'> | null>
}

const isFile = (path: string) =>
  stat(path).then(
    (status) => status.isFile(),
    () => false,
  )

const endsWith = (path: string, end: string) => foldPathText(forwardSlashPath(path)).endsWith(foldPathText(end))

/**
 * Finds a file by the rules for notes: by its name, or by the end of its path. If several match, a name alone means the
 * file beside the note, and otherwise the one at the vault's top wins. If the written folder doesn't exist, it was
 * probably renamed, and the file is found if no other one has its name.
 */
export async function findUnlistedFile(written: string, { vault, notePath, opened }: Place): Promise<string | null> {
  const end = `/${forwardSlashPath(written.trim()).replace(/^(?:\.{0,2}\/)+/, '')}`
  const beside = notePath && !written.includes('/') ? [pathDirName(notePath)] : []
  for (const folder of [...beside, vault]) if (await isFile(folder + end)) return folder + end
  const watch = await opened
  const namesakes = watch?.findUnlisted(pathBaseName(end)) ?? []
  const meant = namesakes.filter((path) => endsWith(path, end))
  const found = meant.find((path) => beside.includes(pathDirName(path))) ?? meant[0]
  if (found || namesakes.length !== 1) return found ?? null
  const folder = pathDirName(end)
  const isThere = [...watch!.listFolders()].some((path) => endsWith(path, folder))
  return isThere ? null : namesakes[0]!
}
