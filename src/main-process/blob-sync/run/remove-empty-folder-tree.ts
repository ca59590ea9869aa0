import type { FileApi } from '#shared/files/index.ts'

/** Removes a folder that holds nothing but such folders. Whether it is gone. */
export async function removeEmptyFolderTree(fs: FileApi, folder: string): Promise<boolean> {
  if (!fs.removeEmptyDirectory) return false
  try {
    if (!(await fs.exists(folder))) return true
    for (const entry of await fs.readdir(folder)) {
      if (!entry.isDirectory || entry.isSymbolicLink || !(await removeEmptyFolderTree(fs, entry.path))) return false
    }
    await fs.removeEmptyDirectory(folder)
    return true
  } catch {
    return false
  }
}
