import { forwardSlashPath, pathBaseName } from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'
import { resolvePathAliases, type FileApi } from '../files/index.ts'
import { isPathInside } from '../is-path-inside.ts'
import { copyWithoutReplacing } from './copy-without-replacing.ts'

async function copyTree(files: FileApi, source: string, target: string): Promise<void> {
  await files.mkdir(target)
  for (const { name, isDirectory, isSymbolicLink } of await files.readdir(source)) {
    const [from, to] = [`${source}/${name}`, `${target}/${name}`]
    if (isDirectory) await copyTree(files, from, to)
    else if (!isSymbolicLink) await copyWithoutReplacing(files, from, to)
    else {
      await copyWithoutReplacing(files, from, to).catch((error) => {
        // It leads to a folder or nowhere; the rest of the tree is still wanted.
        console.warn('[FileImportService] link passed over:', error)
      })
    }
  }
}

export const FileImportService = {
  /** Copies a file or folder from anywhere into the vault, under the next free name: photo.png, photo (1).png. */
  async create(
    files: FileApi,
    source: string,
    targetFolder: string,
  ): Promise<IpcResult<{ path: string; isDirectory: boolean }>> {
    try {
      const { isDirectory } = await files.stat(source)
      if (isDirectory && isPathInside(resolvePathAliases(targetFolder)[1], resolvePathAliases(source)[1])) {
        return { success: false, error: 'A folder cannot be imported into itself.' }
      }
      const name = pathBaseName(source)
      const dot = name.lastIndexOf('.')
      const [base, extension] = dot === -1 ? [name, ''] : [name.slice(0, dot), name.slice(dot)]
      const folder = forwardSlashPath(targetFolder)
      let path = `${folder}/${name}`
      for (let count = 1; await files.exists(path); count += 1) path = `${folder}/${base} (${count})${extension}`
      await (isDirectory ? copyTree : copyWithoutReplacing)(files, source, path)
      return { success: true, path, isDirectory }
    } catch (error) {
      console.error('[FileImportService] import failed:', error)
      return { success: false, error: String(error) }
    }
  },
}
