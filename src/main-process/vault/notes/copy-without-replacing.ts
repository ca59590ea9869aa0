import { type FileApi, nameImport } from '../files/index.ts'

/** The copy appears in the vault only when it is complete. Throws EEXIST if there is a file already. */
export async function copyWithoutReplacing(files: FileApi, source: string, target: string): Promise<void> {
  if (!files.renameNoReplace) return files.copyFile(source, target)
  const temporary = nameImport(target)
  try {
    await files.copyFile(source, temporary)
    await files.renameNoReplace(temporary, target)
  } catch (error) {
    await files.deleteFile(temporary).catch(() => {})
    throw error
  }
}
