import type { FsDriver } from '#core/runtime/index.ts'
import type { IpcResult } from '#shared/channels/index.ts'
import { isLockedFilePath, noteBaseName, noteFileSuffix, pathDirName } from '#shared/paths/index.ts'
import { sanitizeNoteTitle } from './note-titles.ts'

export type NoteResult = { success: true; path: string } | { success: false; error: string }

const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
// eslint-disable-next-line no-control-regex
const badName = /^\.{1,2}$|^$|[/\\\u0000-\u001f\u007f-\u009f]/

export interface NoteFilePorts {
  fs(): FsDriver
  indexNoteContent(path: string, title: string, content: string): Promise<unknown>
  deleteFile(path: string): Promise<IpcResult>
}

/** Notes as files of the vault. The main process guards each write and keeps the index. */
export const createNoteFiles = (ports: NoteFilePorts) => ({
  read: (path: string) => ports.fs().readFile(path),

  /** Fails when the text has not reached the disk; an index that lags is only logged. */
  async write(path: string, text: string): Promise<void> {
    await ports.fs().writeFile(path, text)
    if (isLockedFilePath(path)) return
    ports
      .indexNoteContent(path, noteBaseName(path), text)
      .catch((error: unknown) => console.warn('[NoteFiles] index failed:', error))
  },

  /** Takes the first free name: Ideas, Ideas (1), Ideas (2). */
  async create(folder: string, title: string, content = ''): Promise<NoteResult> {
    const fs = ports.fs()
    const name = sanitizeNoteTitle(title)
    try {
      let path = `${folder}/${name}.md`
      for (let count = 1; await fs.exists(path); count++) path = `${folder}/${name} (${count}).md`
      await fs.writeFile(path, content)
      return { success: true, path }
    } catch (error) {
      console.error('[NoteFiles] create failed:', error)
      return { success: false, error: textOf(error) }
    }
  },

  async createFolder(parent: string, title: string): Promise<NoteResult> {
    const fs = ports.fs()
    const name = sanitizeNoteTitle(title)
    try {
      let path = `${parent}/${name}`
      for (let count = 1; await fs.exists(path); count++) path = `${parent}/${name} (${count})`
      await fs.mkdir(path)
      return { success: true, path }
    } catch (error) {
      console.error('[NoteFiles] create failed:', error)
      return { success: false, error: textOf(error) }
    }
  },

  /** A name without a known suffix keeps the old one. */
  async rename(path: string, newName: string): Promise<NoteResult> {
    const fs = ports.fs()
    if (badName.test(newName)) return { success: false, error: 'The new name is not valid.' }
    const fileName = noteFileSuffix(newName) ? newName : newName + noteFileSuffix(path)
    const target = `${pathDirName(path)}/${fileName}`
    if (target === path) return { success: true, path }
    try {
      if ((await fs.exists(target)) && !(await fs.isSameFile?.(path, target)))
        return { success: false, error: `A note named "${fileName}" already exists.` }
      await fs.rename(path, target)
      return { success: true, path: target }
    } catch (error) {
      console.error('[NoteFiles] rename failed:', error)
      return { success: false, error: textOf(error) }
    }
  },

  async destroy(path: string): Promise<NoteResult> {
    try {
      const answer = await ports.deleteFile(path)
      return answer.success ? { success: true, path } : { success: false, error: answer.error ?? 'delete failed' }
    } catch (error) {
      console.error('[NoteFiles] destroy failed:', error)
      return { success: false, error: textOf(error) }
    }
  },
})

export type NoteFiles = ReturnType<typeof createNoteFiles>
