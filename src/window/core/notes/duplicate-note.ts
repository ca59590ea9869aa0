import {
  isBelow,
  isDrawingPath,
  isLockedFilePath,
  isMarkdownNotePath,
  pathBaseName,
  pathDirName,
  splitFileName,
  takeFreeName,
  unlessTaken,
} from '#shared/paths/index.ts'
import type { FsDriver } from '../runtime/files.ts'
import type { CreateNoteRequest } from '../note-files/create-note-file-service.ts'

export interface DuplicationRequest {
  path: string
  name: string
  /** Protected items whose key is there. */
  unlockedRoots: readonly string[]
  read(path: string): Promise<string | null>
  create(request: Omit<CreateNoteRequest, 'vaultPath'>): Promise<{ success: boolean }>
}

/** The file as it is, beside the original: an encrypted one opens with the same password. */
async function copyFile(fs: FsDriver, path: string): Promise<boolean> {
  const [stem, ending] = splitFileName(pathBaseName(path))
  const folder = pathDirName(path)
  const name = `${stem} (copy)`
  try {
    await takeFreeName(
      name,
      (count) => `${name} (${count})`,
      (free) => unlessTaken(free, fs.copyFile(path, `${folder}/${free}${ending}`)),
    )
    return true
  } catch (error) {
    console.error('[notesController] duplicate failed:', error)
    return false
  }
}

/** A protected note never gets a copy that anybody can read. */
export async function duplicateNote(fs: FsDriver, request: DuplicationRequest): Promise<boolean> {
  const { path, unlockedRoots } = request
  const isProtected = isLockedFilePath(path)
  const folderRoot = unlockedRoots.find((root) => isBelow(path, root))
  if (isProtected && !folderRoot) return unlockedRoots.includes(path) && copyFile(fs, path)
  if (!isProtected && (!isMarkdownNotePath(path) || isDrawingPath(path))) return copyFile(fs, path)

  const content = await request.read(path)
  if (content === null) return false
  const title = `${request.name.replace(/\.(?:md|markdown)(?:\.yorv-lock)?$/i, '')} (copy)`
  const targetDirectory = isProtected ? pathDirName(path) : undefined
  return (
    await request.create({ title, content, isQuickCapture: !isProtected, defaultLocation: 'root', targetDirectory })
  ).success
}
