import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileApi } from '#shared/files/index.ts'
import { RECOVERY_FOLDER_PATTERN } from '#shared/sync/binding/index.ts'

interface Layout {
  files: string[]
  /** Each before the one that holds it. */
  folders: string[]
}

const INDEXES = ['0', '1', '2', '3', '4', '5', '6', '7']

const LAYOUTS: Record<string, Layout> = {
  intents: { files: ['incoming', 'before', 'target-before'], folders: [] },
  resolutions: {
    files: ['staged', 'before'].flatMap((folder) => INDEXES.map((index) => `${folder}/${index}`)),
    folders: ['staged', 'before'],
  },
}

/** Removes what sync itself has put there, and the folder if it held nothing else. */
export async function removeRecoveryFolder(files: FileApi, path: string) {
  const layout = LAYOUTS[RECOVERY_FOLDER_PATTERN.exec(path)![1]!]!
  let removed = 0
  for (const name of layout.files) {
    const file = `${path}/${name}`
    if (!(await files.exists(file))) continue
    const { isDirectory, isSymbolicLink } = await files.stat(file)
    if (isDirectory || isSymbolicLink) continue
    await files.deleteFile(file)
    removed += 1
  }
  for (const folder of [...layout.folders.map((name) => `${path}/${name}`), path]) {
    if (!(await files.exists(folder))) continue
    const { isDirectory, isSymbolicLink } = await files.stat(folder)
    const isEmpty = isDirectory && !isSymbolicLink && (await files.readdir(folder)).length === 0
    if (!isEmpty) return { removed, folderRemoved: false }
    await files.removeEmptyDirectory!(folder)
  }
  return { removed, folderRemoved: true }
}

/**
 * Removes what a connection that has ended had displaced, since its notes may be protected later. Where sync was cut off, a
 * new file still lies beside the old one, which may be nowhere else.
 */
export async function removeDisplaced(vault: string, bindingId: string): Promise<void> {
  const root = join(vault, '.yorv/sync-foundation', bindingId)
  const names = await readdir(root, { recursive: true })
  const folderOf = (name: string) => name.split('/', 2).join('/')
  const unfinished = new Set(names.filter((name) => /\/(incoming$|staged\/)/.test(name)).map(folderOf))
  for (const folder of new Set(names.map(folderOf)))
    if (folder.includes('/') && !unfinished.has(folder)) await rm(join(root, folder), { recursive: true })
}
