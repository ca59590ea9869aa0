import { noteFileSuffix, PROTECTED_FOLDER_MANIFEST_NAME } from '#shared/paths/index.ts'
import type { FsDriver } from '../runtime/files.ts'

/** The name that people see: without what tells the kind of file. */
export const stripKnownNoteSuffix = (name: string): string => name.slice(0, name.length - noteFileSuffix(name).length)

/** File systems take 255 bytes; a counter and the longest suffix must still fit. */
const LONGEST_TITLE_BYTES = 220

/** A file name that every file system takes, with room for a suffix; empty for a text of only blanks. */
export function safeFileName(text: string): string {
  const name = text
    .replace(/[/\\?%*:|"<>]/g, '-')
    .slice(0, 100)
    // Half a character at the cut would be another name on the disk.
    .replace(/[\uD800-\uDBFF]$/, '')
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(LONGEST_TITLE_BYTES))
  return name.slice(0, read).trim()
}

export const sanitizeNoteTitle = (title: string): string =>
  safeFileName(title).replace(/\.(md|markdown)$/i, '') || 'Untitled'

/** The nearest folder upwards, the given one included, that holds a protection manifest. */
export async function findProtectedFolder(
  fs: Pick<FsDriver, 'exists'>,
  vaultPath: string,
  folder: string,
): Promise<string | null> {
  let current = folder
  while (current === vaultPath || current.startsWith(`${vaultPath}/`)) {
    if (await fs.exists(`${current}/${PROTECTED_FOLDER_MANIFEST_NAME}`)) return current
    if (current === vaultPath) break
    current = current.slice(0, current.lastIndexOf('/'))
  }
  return null
}

export async function isInsideProtectedFolder(
  fs: Pick<FsDriver, 'exists'>,
  vaultPath: string,
  folder: string,
): Promise<boolean> {
  return (await findProtectedFolder(fs, vaultPath, folder)) !== null
}

/** Whether the path is the folder or lies somewhere in it. */
export const isAtOrBelow = (path: string, folder: string): boolean => path === folder || path.startsWith(`${folder}/`)
