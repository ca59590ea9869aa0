import {
  attachmentFolderFor,
  forwardSlashPath,
  LOCKED_FILE_SUFFIX,
  pathBelow,
  withoutClosingSlashes,
} from '#shared/paths/index.ts'
import { withFileNameCharacters } from '#shared/paths/safe-file-name.ts'
import { errorText } from '#shared/result.ts'
import { createUnderFreeName } from '../note-files/new-files.ts'
import { isInsideProtectedFolder } from '../note-files/note-paths.ts'
import type { FsDriver } from '../runtime/files.ts'
import { excalidrawDrawingFile } from './drawing-file.ts'

export interface CreateDrawingRequest {
  vaultPath: string | null
  /** The note that the drawing belongs to. */
  notePath?: string | null
  fileName?: string | null
  attachmentFolder?: string
  attachmentSubfolder?: string
  now?: () => number
}

export type DrawingFileResult =
  | {
      success: true
      filePath: string
      /** In the vault, with forward slashes, as links to the drawing name it. */
      relativePath: string
    }
  | { success: false; error: string }

const sanitizeDrawingName = (name: string): string => withFileNameCharacters(name).trim() || 'drawing'

function joinVaultPath(folder: string, name: string): string {
  return withoutClosingSlashes(folder) + (folder.includes('\\') ? '\\' : '/') + name
}

function vaultRelativePath(vaultPath: string, path: string): string {
  const vault = withoutClosingSlashes(forwardSlashPath(vaultPath))
  const file = forwardSlashPath(path)
  return pathBelow(file, vault) ?? file
}

async function create(fs: FsDriver, vaultPath: string, request: CreateDrawingRequest): Promise<DrawingFileResult> {
  const { notePath, attachmentFolder = 'vault', attachmentSubfolder = 'assets', now = Date.now } = request
  const folder = attachmentFolderFor(vaultPath, attachmentFolder, notePath, attachmentSubfolder)
  await fs.mkdir(folder)
  const name = sanitizeDrawingName(request.fileName || `drawing-${now()}`)
  const suffix = '.excalidraw.md'
  // The main process encrypts what is written under the longer suffix.
  const isProtected = await isInsideProtectedFolder(fs, forwardSlashPath(vaultPath), forwardSlashPath(folder))
  const fileSuffix = isProtected ? suffix + LOCKED_FILE_SUFFIX : suffix
  const text = await excalidrawDrawingFile.createContent()
  const file = { folder, name, suffix: fileSuffix, text }
  const free = await createUnderFreeName(fs, file, (count) => `${name}-${count}`)
  const filePath = joinVaultPath(folder, free + suffix)
  return {
    success: true,
    filePath: isProtected ? filePath + LOCKED_FILE_SUFFIX : filePath,
    relativePath: vaultRelativePath(vaultPath, filePath),
  }
}

export const CreateExcalidrawFileService = {
  async call(fs: FsDriver, request: CreateDrawingRequest): Promise<DrawingFileResult> {
    if (!request.vaultPath) return { success: false, error: 'No vault configured' }
    try {
      return await create(fs, request.vaultPath, request)
    } catch (error) {
      console.error('[Excalidraw] Error creating file:', error)
      return { success: false, error: errorText(error) }
    }
  },
}
