import type { FileInfo } from '../channels/results.ts'
import { errorText, type IpcResult } from '../result.ts'

/** What an import needs of the files, in either process. */
export interface ImportFiles {
  stat(path: string): Promise<Pick<FileInfo, 'isDirectory'>>
  exists(path: string): Promise<boolean>
  mkdir(path: string): Promise<void>
  readdir(path: string): Promise<Pick<FileInfo, 'name' | 'isDirectory'>[]>
  copyFile(source: string, target: string): Promise<void>
}

export type ImportResult = IpcResult<{ path: string; isDirectory?: boolean }>

/** At the last dot, which stays with the extension. */
function splitExtension(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf('.')
  return dot === -1 ? [name, ''] : [name.slice(0, dot), name.slice(dot)]
}

async function copyFolderRecursive(files: ImportFiles, source: string, target: string): Promise<void> {
  await files.mkdir(target)
  for (const { name, isDirectory } of await files.readdir(source)) {
    const [from, to] = [`${source}/${name}`, `${target}/${name}`]
    await (isDirectory ? copyFolderRecursive(files, from, to) : files.copyFile(from, to))
  }
}

const forwardSlashes = (path: string) => path.replaceAll('\\', '/')

/** Copies a file or folder from anywhere on the machine into a folder, under the first free name. */
export const FileImportService = {
  async create(files: ImportFiles, sourcePath: string, targetFolder: string): Promise<ImportResult> {
    try {
      const source = forwardSlashes(sourcePath)
      const folder = forwardSlashes(targetFolder)
      const { isDirectory } = await files.stat(source)
      if (isDirectory && `${folder}/`.startsWith(`${source}/`)) throw new Error('A folder cannot be copied into itself')
      const name = source.slice(source.lastIndexOf('/') + 1) || source
      const [base, extension] = splitExtension(name)
      let path = `${folder}/${name}`
      for (let count = 1; await files.exists(path); count++) path = `${folder}/${base} (${count})${extension}`
      if (isDirectory) await copyFolderRecursive(files, source, path)
      else await files.copyFile(source, path)
      return { success: true, path, isDirectory }
    } catch (error) {
      console.error('[FileImportService] import failed:', error)
      return { success: false, error: errorText(error) }
    }
  },
}
