import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import type { IpcResult } from '#shared/channels'
import { deduplicateFilename, forwardSlashPath, pathBaseName } from '#shared/paths/index.ts'
import { sanitizeImageFilename } from '../pages/attachment-names.ts'
import type { FileApi } from '../vault/files/index.ts'

interface ImageSaverPorts {
  files: Pick<FileApi, 'mkdir' | 'readFileBytes' | 'writeFileBytesNoReplace'>
  /** The folder for the pictures of a note. */
  attachmentDir(notePath?: string): string
}

interface Image {
  vaultPath: string | null
  notePath?: string
}

type Saved = IpcResult<{ relativePath: string }>

export function createImageSaver({ files, attachmentDir }: ImageSaverPorts) {
  async function writeUnderFreeName(folder: string, name: string, bytes: Uint8Array): Promise<string> {
    const path = `${folder}/${deduplicateFilename(folder, name, existsSync)}`
    try {
      await files.writeFileBytesNoReplace(path, bytes)
      return path
    } catch (error) {
      // Pictures that are dropped together arrive together, and another one took the name meanwhile.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      return writeUnderFreeName(folder, name, bytes)
    }
  }

  async function saveBytes({
    vaultPath,
    notePath,
    buffer,
    originalName,
  }: Image & { buffer: Uint8Array; originalName: string }): Promise<Saved> {
    if (!vaultPath) return { success: false, error: 'No vault configured' }
    const folder = attachmentDir(notePath)
    await files.mkdir(folder)
    const path = await writeUnderFreeName(folder, sanitizeImageFilename(originalName), buffer)
    return { success: true, relativePath: forwardSlashPath(relative(vaultPath, path)) }
  }

  return {
    saveBytes,
    async importFromPath({ sourcePath, ...image }: Image & { sourcePath: string }): Promise<Saved> {
      const buffer = await files.readFileBytes(sourcePath)
      return saveBytes({ ...image, buffer, originalName: pathBaseName(sourcePath) })
    },
  }
}
