import type { DirectoryEntry } from '#shared/channels/vault-files.ts'
import { forwardSlashPath, isNameTaken, takeFreeName } from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'
import type { FileApi } from '../files/index.ts'

async function collect(files: FileApi, folder: string, prefix: string, found: string[]): Promise<void> {
  for (const { name, isDirectory } of await files.readdir(folder)) {
    if (!isDirectory || name.startsWith('.') || name === 'node_modules') continue
    found.push(prefix + name)
    await collect(files, `${folder}/${name}`, `${prefix}${name}/`, found)
  }
}

export const FolderService = {
  /** Returns all folders below the root as relative paths, parents before their children. */
  async list(
    files: FileApi,
    root: string,
  ): Promise<{ success: true; folders: string[] } | { success: false; folders: []; error: string }> {
    try {
      const folders: string[] = []
      await collect(files, root, '', folders)
      return { success: true, folders }
    } catch (error) {
      console.error('[FolderService] list failed:', error)
      return { success: false, folders: [], error: String(error) }
    }
  },

  async read(files: FileApi, folder: string): Promise<DirectoryEntry[]> {
    try {
      const entries = await files.readdir(folder)
      return entries
        .filter(({ name }) => !name.startsWith('.'))
        .map(({ name, isDirectory, modified, created, size }) => ({
          name,
          path: `${forwardSlashPath(folder)}/${name}`,
          isDirectory,
          modified,
          created,
          size,
        }))
    } catch (error) {
      console.error('[FolderService] read failed:', error)
      return []
    }
  },

  /** Takes the next free name: Ideas, Ideas 1, Ideas 2. */
  async create(files: FileApi, parent: string, name: string): Promise<IpcResult<{ path: string }>> {
    try {
      const wanted = `${forwardSlashPath(parent)}/${name}`
      const path = await takeFreeName(
        wanted,
        (count) => `${wanted} ${count}`,
        async (free) => ((await isNameTaken(files, free)) ? null : free),
      )
      await files.mkdir(path)
      return { success: true, path }
    } catch (error) {
      console.error('[FolderService] create failed:', error)
      return { success: false, error: String(error) }
    }
  },
}
