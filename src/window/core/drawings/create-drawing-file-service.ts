import {
  attachmentFolderFor,
  forwardSlashPath,
  pathBelow,
  stripLockedSuffix,
  withoutClosingSlashes,
} from '#shared/paths/index.ts'
import { withFileNameCharacters } from '#shared/paths/safe-file-name.ts'
import { errorText } from '#shared/result.ts'
import { createUnderFreeName } from '../note-files/new-files.ts'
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
  const file = { vaultPath, folder, name, suffix: '.excalidraw.md', text: await excalidrawDrawingFile.createContent() }
  const { path } = await createUnderFreeName(fs, file, (base, count) => `${base}-${count}`)
  return { success: true, filePath: path, relativePath: vaultRelativePath(vaultPath, stripLockedSuffix(path)) }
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
