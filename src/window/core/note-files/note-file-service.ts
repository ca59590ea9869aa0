import { NoteModel } from '#shared/database/index.ts'
import { readableError } from '#shared/files/index.ts'
import {
  fittingStem,
  forwardSlashPath,
  isNameTaken,
  isLockedFilePath,
  isVaultContentFile,
  LOCKED_FILE_SUFFIX,
  noteFileSuffix,
  pathDirName,
  VAULT_MEDIA_SUFFIXES,
} from '#shared/paths/index.ts'
import { withoutUnseenMarks } from '#shared/language/without-unseen-marks.ts'
import { errorCode } from '#shared/result.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import type { FileOperationResult } from './file-operation-result.ts'

/** The ending must not count, since it is not seen with the name. */
function typedName(newName: string): string {
  const suffix = noteFileSuffix(newName)
  const name = withoutUnseenMarks(newName.slice(0, newName.length - suffix.length))
  return name && name + suffix
}

const INVALID_NAME = /^\s*$|^\.\.?$|[/\\\u0000-\u001f\u007f-\u009f]/

const refuse = (error: string, code?: string): FileOperationResult => ({ success: false, error, code })

function failed(operation: string, error: unknown): FileOperationResult {
  console.error(`[NoteFileService] ${operation} failed:`, error)
  return refuse(readableError(error), errorCode(error))
}

/** Null when the name would give a file that cannot be read as what it is. */
function renamedFile(path: string, newName: string): string | null {
  if (INVALID_NAME.test(newName)) return null
  const suffix = noteFileSuffix(path)
  if (isLockedFilePath(path)) {
    // Without its suffix the encrypted file would pass for a plain note, and the next save would destroy it.
    if (!noteFileSuffix(newName)) return newName + suffix
    return isLockedFilePath(newName) ? newName : newName + LOCKED_FILE_SUFFIX
  }
  if (isLockedFilePath(newName)) return null
  return suffix && !noteFileSuffix(newName) ? newName + suffix : newName
}

/** Without its ending, a picture or PDF would be gone from the vault's lists. */
async function withMediaEnding(fs: FsDriver, path: string, fileName: string): Promise<string> {
  const ending = VAULT_MEDIA_SUFFIXES.find((suffix) => path.toLowerCase().endsWith(suffix))
  if (!ending || isVaultContentFile(fileName) || (await fs.stat(path)).isDirectory) return fileName
  return fileName + path.slice(-ending.length)
}

export const NoteFileService = {
  async read(fs: FsDriver, path: string): Promise<string | null> {
    try {
      return await fs.readFile(path)
    } catch (error) {
      console.error('[NoteFileService] read failed:', error)
      return null
    }
  },

  async existsDirectory(fs: FsDriver, path: string): Promise<boolean> {
    try {
      return typeof path === 'string' && path !== '' && (await fs.stat(path)).isDirectory
    } catch {
      return false
    }
  },

  /** `deleter` returns whether the file is gone. */
  async destroy(
    db: RuntimeDatabase,
    fs: FsDriver,
    path: string,
    deleter?: (path: string) => Promise<boolean>,
  ): Promise<FileOperationResult> {
    try {
      if (!deleter) await fs.deleteFile(path)
      else if (!(await deleter(path))) return refuse('delete failed')
      await NoteModel.destroy(db, forwardSlashPath(path))
      return { success: true }
    } catch (error) {
      return failed('destroy', error)
    }
  },

  /** A name without a known suffix keeps the old one. */
  async rename(db: RuntimeDatabase, fs: FsDriver, path: string, newName: string): Promise<FileOperationResult> {
    const givenName = renamedFile(path, typedName(newName))
    if (!givenName) return refuse('The new name is not valid.')
    const oldPath = forwardSlashPath(path)
    try {
      const fileName = await withMediaEnding(fs, path, givenName)
      if (fittingStem(fileName, '') !== fileName) return refuse('This name is too long.')
      const newPath = `${pathDirName(path)}/${fileName}`
      if (await isNameTaken(fs, newPath, oldPath)) {
        return refuse(`A note named "${fileName}" already exists.`, 'EEXIST')
      }
      await fs.rename(path, newPath)
      await NoteModel.updateAttachmentPath(db, oldPath, newPath)
      return { success: true, newPath }
    } catch (error) {
      return failed('rename', error)
    }
  },
}
