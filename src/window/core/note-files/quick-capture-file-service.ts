import { readableError } from '#shared/files/index.ts'
import { withLinesAdded } from '#shared/notes/index.ts'
import { forwardSlashPath, pathBaseName } from '#shared/paths/index.ts'
import { sanitizeNoteTitle } from './note-paths.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import type { FileOperationResult } from './file-operation-result.ts'
import { captureFolder, createUnderFreeName, indexNewNote } from './new-files.ts'
import { rewriteNote } from './rewrite-note.ts'

function failed(operation: string, error: unknown): FileOperationResult {
  console.error(`[QuickCaptureFileService] ${operation} failed:`, error)
  return { success: false, error: readableError(error) }
}

export const QuickCaptureFileService = {
  async create(
    db: RuntimeDatabase,
    fs: FsDriver,
    vaultPath: string | null,
    title: string,
    content: string,
  ): Promise<FileOperationResult> {
    if (!vaultPath) return { success: false, error: 'No vault path set' }
    try {
      const wanted = sanitizeNoteTitle(title)
      const vault = forwardSlashPath(vaultPath)
      const folder = await captureFolder(fs, vault)
      const body = content.startsWith('#') ? content : `# ${wanted}\n\n${content}`
      const file = { vaultPath: vault, folder, name: wanted, isNameFromText: true, suffix: '.md', text: body }
      const { name, path } = await createUnderFreeName(fs, file)
      await indexNewNote(db, fs, { path, title: name, quick_capture: 1, lifecycle_override: 'inbox' }, body)
      return { success: true, path, fileName: pathBaseName(path) }
    } catch (error) {
      return failed('create', error)
    }
  },

  async list(db: RuntimeDatabase): Promise<{ path: string; title: string }[]> {
    try {
      return await db.query('SELECT path, title FROM notes')
    } catch (error) {
      console.error('[QuickCaptureFileService] list failed:', error)
      return []
    }
  },

  async append(path: string, text: string): Promise<FileOperationResult> {
    try {
      await rewriteNote(path, (present) => withLinesAdded(present, text), { isUndoable: true })
      return { success: true }
    } catch (error) {
      return failed('append', error)
    }
  },
}
