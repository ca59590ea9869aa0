import {
  isAtOrBelow,
  isBelow,
  noteFileSuffix,
  pathDirName,
  PROTECTED_FOLDER_MANIFEST_NAME,
} from '#shared/paths/index.ts'
import { safeFileName } from '#shared/paths/safe-file-name.ts'
import type { FsDriver } from '../runtime/files.ts'

/** The name that people see: without the file's ending. */
export const stripKnownNoteSuffix = (name: string): string => name.slice(0, name.length - noteFileSuffix(name).length)

export const sanitizeNoteTitle = (title: string): string =>
  safeFileName(title).replace(/\.(md|markdown)$/i, '') || 'Untitled'

/** The nearest folder upwards, the given one included, that holds a protection manifest. */
export async function findProtectedFolder(
  fs: Pick<FsDriver, 'exists'>,
  vaultPath: string,
  folder: string,
): Promise<string | null> {
  for (let current = folder; isAtOrBelow(current, vaultPath); current = pathDirName(current)) {
    if (await fs.exists(`${current}/${PROTECTED_FOLDER_MANIFEST_NAME}`)) return current
    if (!isBelow(current, vaultPath)) break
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
