import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, parse } from 'node:path'
import type { IpcResult } from '#shared/channels'
import type { NoteAttachment } from '#shared/channels/attachments.ts'
import { fittingStem, getFileType, getMimeType } from '#shared/paths/index.ts'
import type { FileApi } from '../vault/files/index.ts'

export interface AttachmentServicePorts {
  files: Pick<FileApi, 'mkdir' | 'copyFile' | 'writeFileBytesNoReplace' | 'readFileBytes'>
  attachments: {
    attachmentsDir(): string
    create(notePath: string, fileName: string, filePath: string, kind: string, size: number): Promise<NoteAttachment>
    show(id: number): Promise<NoteAttachment | undefined>
  }
  /** Fails with the system's own words. */
  openPath(path: string): Promise<void>
  makeId(): string
}

type Added = { success: true; attachment: NoteAttachment }

/** Sync refuses a folder with such names. */
const UNSYNCED = /[\\\u0000-\u001F\u007F-\u009F]/g

/** Two files of one name may belong to a note, and two devices may add one at the same time. */
export function uniqueAttachmentName(fileName: string, id: string): string {
  const { name, ext } = parse(fileName)
  const end = `-${id}${ext}`
  return fittingStem(name, end) + end
}

export function createAttachmentService({ files, attachments, openPath, makeId }: AttachmentServicePorts) {
  async function add(
    notePath: string,
    source: string,
    size: number,
    store: (path: string) => Promise<void>,
  ): Promise<Added> {
    const folder = attachments.attachmentsDir()
    const name = basename(source).replace(UNSYNCED, '-')
    const path = `${folder}/${uniqueAttachmentName(name, makeId())}`
    await files.mkdir(folder)
    await store(path)
    const attachment = await attachments.create(notePath, name, path, getFileType(source), size)
    return { success: true, attachment }
  }

  async function withStored<Answer extends object>(
    id: number,
    work: (attachment: NoteAttachment) => Promise<Answer>,
  ): Promise<IpcResult<Answer>> {
    const attachment = await attachments.show(id)
    if (!attachment) return { success: false, error: 'Attachment not found' }
    if (!existsSync(attachment.file_path)) return { success: false, error: 'File not found on disk' }
    return { success: true, ...(await work(attachment)) }
  }

  return {
    async addFromPath({ notePath, sourceFilePath }: { notePath: string; sourceFilePath: string }): Promise<Added> {
      const found = await stat(sourceFilePath)
      if (found.isDirectory()) throw new Error('Only files can be attached, not folders')
      return add(notePath, sourceFilePath, found.size, (path) => files.copyFile(sourceFilePath, path))
    },
    addFromBuffer: ({ notePath, buffer, fileName }: { notePath: string; buffer: Uint8Array; fileName: string }) =>
      add(notePath, fileName, buffer.byteLength, (path) => files.writeFileBytesNoReplace(path, buffer)),
    open: (id: number) =>
      withStored(id, async ({ file_path }) => {
        await openPath(file_path)
        return {}
      }),
    readBytes: (id: number) =>
      withStored(id, async ({ file_path, file_name }) => ({
        bytes: await files.readFileBytes(file_path),
        mimeType: getMimeType(file_name),
      })),
  }
}
