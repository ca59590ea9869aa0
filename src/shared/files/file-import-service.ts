import type { FileInfo } from '../channels/results.ts'
import { forwardSlashPath, isAtOrBelow, pathBaseName, takeFreeName, unlessTaken } from '../paths/index.ts'
import { errorText, type IpcResult } from '../result.ts'

/** What an import needs of the files, in either process. */
export interface ImportFiles {
  stat(path: string): Promise<Pick<FileInfo, 'isDirectory'>>
  exists(path: string): Promise<boolean>
  mkdir(path: string): Promise<void>
  readdir(path: string): Promise<(Pick<FileInfo, 'name' | 'isDirectory'> & { isSymbolicLink?: boolean })[]>
  /** Throws EEXIST if the target exists. */
  copyFile(source: string, target: string): Promise<void>
  /** Whether the path is the folder or lies in it. By default their texts are compared. */
  isInside?(path: string, folder: string): boolean
}

export type ImportResult = IpcResult<{ path: string; isDirectory?: boolean }>

/** At the last dot, which stays with the extension. */
function splitExtension(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf('.')
  return dot === -1 ? [name, ''] : [name.slice(0, dot), name.slice(dot)]
}

async function copyFolderRecursive(files: ImportFiles, source: string, target: string): Promise<void> {
  await files.mkdir(target)
  for (const { name, isDirectory, isSymbolicLink } of await files.readdir(source)) {
    const [from, to] = [`${source}/${name}`, `${target}/${name}`]
    if (isDirectory) await copyFolderRecursive(files, from, to)
    else if (!isSymbolicLink) await files.copyFile(from, to)
    else {
      await files.copyFile(from, to).catch((error) => {
        // The link leads to a folder or nowhere. The rest of the folder is still imported.
        console.warn('[FileImportService] link passed over:', error)
      })
    }
  }
}

export const FileImportService = {
  /** Copies a file or folder from anywhere into a folder, under the next free name: photo.png, photo (1).png. */
  async create(files: ImportFiles, source: string, targetFolder: string): Promise<ImportResult> {
    try {
      const { isDirectory } = await files.stat(source)
      const folder = forwardSlashPath(targetFolder)
      const isInside = files.isInside ?? ((path, outer) => isAtOrBelow(path, forwardSlashPath(outer)))
      if (isDirectory && isInside(folder, source)) {
        return { success: false, error: 'A folder cannot be imported into itself.' }
      }
      const name = pathBaseName(source)
      const [base, extension] = splitExtension(name)
      const path = await takeFreeName(
        `${folder}/${name}`,
        (count) => `${folder}/${base} (${count})${extension}`,
        async (free) => {
          if (!isDirectory) return unlessTaken(free, files.copyFile(source, free))
          if (await files.exists(free)) return null
          await copyFolderRecursive(files, source, free)
          return free
        },
      )
      return { success: true, path, isDirectory }
    } catch (error) {
      console.error('[FileImportService] import failed:', error)
      return { success: false, error: errorText(error) }
    }
  },
}
