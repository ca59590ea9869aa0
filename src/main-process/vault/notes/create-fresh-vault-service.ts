import { resolve } from 'node:path'
import { forwardSlashPath, unlessTaken } from '#shared/paths/index.ts'
import type { IpcResult } from '#shared/result.ts'
import type { FileApi } from '../files/index.ts'
import { isPathInside } from '../is-path-inside.ts'

const DEFAULT_NAME = 'your_yorv'

const isBelow = (path: string, root: string) => isPathInside(path, root) && resolve(path) !== resolve(root)

/** Replaces nothing: the file may exist since an earlier start, and the user may have changed it. */
const createSeed = (files: FileApi, path: string, content: string) =>
  unlessTaken(path, files.writeFileBytesNoReplace(path, new TextEncoder().encode(content)))

export const CreateFreshVaultService = {
  async call(
    files: FileApi,
    parent: string,
    seedFiles: readonly { name: string; content: string }[],
    folderName?: string,
  ): Promise<IpcResult<{ path: string }>> {
    try {
      const vault = `${forwardSlashPath(parent)}/${folderName || DEFAULT_NAME}`
      const seeds = seedFiles.map(({ name, content }) => ({ path: `${vault}/${name}`, content }))
      if (!isBelow(vault, parent) || !seeds.every(({ path }) => isBelow(path, vault))) {
        return { success: false, error: 'The name leads out of the folder for new vaults.' }
      }
      await files.mkdir(vault)
      for (const { path, content } of seeds) {
        try {
          await createSeed(files, path, content)
        } catch (error) {
          console.warn('[files] seed file creation failed', error)
          await createSeed(files, path, content)
        }
      }
      return { success: true, path: vault }
    } catch (error) {
      console.error('[CreateFreshVaultService] failed:', error)
      return { success: false, error: String(error) }
    }
  },
}
