import type { FileInfo } from '#shared/channels/index.ts'
import { forwardSlashPath, isNameTaken, takeFreeName } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import type { FsDriver } from '../runtime/files.ts'

export type FolderEntry = Pick<FileInfo, 'name' | 'path' | 'isDirectory' | 'modified' | 'created' | 'size'>

type Files = Pick<FsDriver, 'readdir' | 'exists' | 'mkdir'>

const inTurn = createSerialQueue()

/** A folder that is there can be created again, so two of one name would become one. All windows share the browser's lock. */
function createInTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  if (typeof navigator !== 'undefined' && navigator.locks) return navigator.locks.request('create-folder', work)
  return inTurn(work)
}

/** Each folder is followed by those inside it. */
async function foldersBelow(fs: Files, folder: string, prefix: string): Promise<string[]> {
  const entries = await fs.readdir(folder)
  const walked = entries.filter(
    ({ name, isDirectory }) => isDirectory && !name.startsWith('.') && name !== 'node_modules',
  )
  const found = await Promise.all(
    walked.map(async ({ name }) => [
      prefix + name,
      ...(await foldersBelow(fs, `${folder}/${name}`, `${prefix}${name}/`)),
    ]),
  )
  return found.flat()
}

export const FolderService = {
  /** The folders' paths relative to the root. */
  async list(fs: Files, root: string): Promise<{ success: boolean; folders: string[]; error?: string }> {
    try {
      return { success: true, folders: await foldersBelow(fs, forwardSlashPath(root), '') }
    } catch (error) {
      console.error('[FolderService] list failed:', error)
      return { success: false, folders: [], error: errorText(error) }
    }
  },

  async read(fs: Files, folder: string): Promise<FolderEntry[]> {
    try {
      const parent = forwardSlashPath(folder)
      const entries = await fs.readdir(folder)
      return entries
        .filter(({ name }) => !name.startsWith('.'))
        .map(({ name, isDirectory, modified, created, size }) => {
          return { name, path: `${parent}/${name}`, isDirectory, modified, created, size }
        })
    } catch (error) {
      console.error('[FolderService] read failed:', error)
      return []
    }
  },

  /** A taken name gets a number: "New Folder 1". */
  async create(fs: Files, parent: string, name: string): Promise<{ success: boolean; path?: string; error?: string }> {
    try {
      const wanted = `${forwardSlashPath(parent)}/${name}`
      const create = async (path: string) => ((await isNameTaken(fs, path)) ? null : (await fs.mkdir(path), path))
      const path = await createInTurn(() => takeFreeName(wanted, (count) => `${wanted} ${count}`, create))
      return { success: true, path }
    } catch (error) {
      console.error('[FolderService] create failed:', error)
      return { success: false, error: errorText(error) }
    }
  },
}
