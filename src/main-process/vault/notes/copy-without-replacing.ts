import { randomUUID } from 'node:crypto'
import { pathDirName } from '#shared/paths/index.ts'
import type { FileApi } from '../files/index.ts'

/** The file appears in the vault only as a whole, and never in the place of another: that fails with EEXIST. */
export async function copyWithoutReplacing(files: FileApi, source: string, target: string): Promise<void> {
  if (!files.renameNoReplace) return files.copyFile(source, target)
  const temporary = `${pathDirName(target)}/.${randomUUID()}.yorv-import`
  try {
    await files.copyFile(source, temporary)
    await files.renameNoReplace(temporary, target)
  } catch (error) {
    await files.deleteFile(temporary).catch(() => {})
    throw error
  }
}
