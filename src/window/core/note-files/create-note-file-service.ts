import { readableError } from '#shared/files/index.ts'
import { forwardSlashPath, HIDDEN_NAME, isAtOrBelow } from '#shared/paths/index.ts'
import { errorCode } from '#shared/result.ts'
import { sanitizeNoteTitle } from './note-paths.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import type { FileOperationResult } from './file-operation-result.ts'
import { captureFolder, createUnderFreeName, indexNewNote } from './new-files.ts'

export interface CreateNoteRequest {
  vaultPath: string
  title: string
  /** Then a note in a protected folder gets another name, since anybody can read the names there. */
  isTitleFromContent?: boolean
  content?: string
  isQuickCapture?: boolean
  /** If the vault has an inbox, both values mean the inbox. */
  defaultLocation?: 'root' | 'inbox'
  targetDirectory?: string | null
}

const refuse = (error: string): FileOperationResult => ({ success: false, error })

async function create(db: RuntimeDatabase, fs: FsDriver, request: CreateNoteRequest): Promise<FileOperationResult> {
  const { content = '', isQuickCapture = true, targetDirectory } = request
  const vault = forwardSlashPath(request.vaultPath)
  const wanted = sanitizeNoteTitle(request.title)
  if (wanted.startsWith('.')) return refuse(HIDDEN_NAME)
  let folder: string
  if (targetDirectory) {
    folder = forwardSlashPath(targetDirectory)
    if (!isAtOrBelow(folder, vault)) return refuse('Target folder must be inside the vault')
    if (!(await fs.stat(folder)).isDirectory) return refuse('Target path is not a folder')
  } else {
    folder = await captureFolder(fs, vault)
  }

  const { name, path } = await createUnderFreeName(fs, {
    vaultPath: vault,
    folder,
    name: wanted,
    isNameFromText: request.isTitleFromContent,
    suffix: '.md',
    text: content,
  })
  const stage = { quick_capture: isQuickCapture ? 1 : 0, lifecycle_override: isQuickCapture ? 'inbox' : null }
  await indexNewNote(db, fs, { path, title: name, ...stage }, content)
  return { success: true, path }
}

export const CreateNoteFileService = {
  async call(db: RuntimeDatabase, fs: FsDriver, request: CreateNoteRequest): Promise<FileOperationResult> {
    try {
      return await create(db, fs, request)
    } catch (error) {
      console.error('[CreateNoteFileService] failed:', error)
      return { ...refuse(readableError(error)), code: errorCode(error) }
    }
  },
}
