import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { FileFilter } from '#desktop'
import { handleChecked } from '../channels/index.ts'
import { getTransactionScope } from '../database/index.ts'
import { createLockedFileApi } from '../vault/files/index.ts'
import { openWithDesktop } from '../shell/open-with-desktop.ts'
import { countWrite } from '../shell/save-pages.ts'
import { answering } from './answering.ts'
import { createAttachmentPaths } from './attachment-paths.ts'
import { createAttachmentService } from './attachment-service.ts'
import type { Context } from './context.ts'
import { createImageSaver } from './image-saver.ts'
import {
  addAttachmentFromBufferSchema,
  addAttachmentSchema,
  saveImageFileSchema,
  saveImageSchema,
} from './input-schemas.ts'
import { registerVoiceHandlers } from './voice/channels.ts'

const PICTURES = ['png', 'jpg', 'jpeg', 'gif', 'svg', 'webp']
const IMAGE_FILTERS: FileFilter[] = [{ name: 'Images', extensions: [...PICTURES, 'bmp'] }]
const ATTACHMENT_FILTERS: FileFilter[] = [
  { name: 'All Files', extensions: ['*'] },
  { name: 'Documents', extensions: ['pdf', 'doc', 'docx', 'xls', 'xlsx', 'ppt', 'pptx', 'txt', 'md'] },
  { name: 'Images', extensions: PICTURES },
  { name: 'Archives', extensions: ['zip', 'rar', '7z', 'tar', 'gz'] },
]

export function registerAttachmentHandlers(context: Context) {
  const { channels, desktop, index, protection, nameCheck, getVaultPath, assertInsideVault } = context
  const files = createLockedFileApi()
  const paths = createAttachmentPaths(context)
  const { step } = getTransactionScope(index.getDb())

  const makeId = () => randomUUID().slice(0, 8)
  const imagePorts = { files, protection, nameCheck, isShared: context.isVaultShared, makeId }
  const images = createImageSaver({ ...imagePorts, attachmentDir: paths.attachmentDir })
  const covers = createImageSaver({ ...imagePorts, attachmentDir: paths.coversDir })
  const attachments = createAttachmentService({
    files,
    attachments: {
      attachmentsDir: paths.attachmentsDir,
      create: (...row) => step(() => index.addAttachment(...row)),
      show: (id) => step(() => index.getAttachmentById(id)),
    },
    async openPath(path) {
      const refusal = await openWithDesktop(desktop, path)
      if (refusal) throw new Error(refusal)
    },
    makeId,
  })

  const unfinishedRecordings = registerVoiceHandlers({ ...context, files, attachmentsDir: paths.attachmentsDir })

  const imageCheck = {
    schema: saveImageSchema,
    input: (buffer: unknown, originalName: string, notePath?: string | null) => ({
      buffer,
      originalName,
      notePath: notePath ?? undefined,
    }),
  }
  handleChecked(channels, 'save-image', imageCheck, (_page, image) =>
    answering('[Image] Error saving image', async () => {
      if (image.notePath) assertInsideVault(image.notePath)
      return images.saveBytes({ ...image, vaultPath: getVaultPath() }).finally(countWrite)
    }),
  )

  handleChecked(
    channels,
    'save-image-file',
    { schema: saveImageFileSchema, input: (sourcePath, notePath) => ({ sourcePath, notePath }) },
    (_page, image) =>
      answering('[Image] Error copying image', async () => {
        if (image.notePath) assertInsideVault(image.notePath)
        return images.importFromPath({ ...image, vaultPath: getVaultPath() })
      }),
  )

  async function chooseImage(saver: typeof images, notePath?: string) {
    if (notePath) assertInsideVault(notePath)
    const sourcePath = await desktop.dialogs.chooseFile({ title: 'Choose an image', filters: IMAGE_FILTERS })
    if (!sourcePath) return { success: false, cancelled: true } as const
    return saver.importFromPath({ vaultPath: getVaultPath(), sourcePath, notePath })
  }
  channels.handle('choose-image', () => answering('[Image] Error choosing image', () => chooseImage(covers)))
  channels.handle('choose-image-for-note', (_page, notePath) =>
    answering('[Image] Error choosing image for note', () => chooseImage(images, notePath || undefined)),
  )

  handleChecked(
    channels,
    'add-attachment',
    { schema: addAttachmentSchema, input: (notePath, sourceFilePath) => ({ notePath, sourceFilePath }) },
    (_page, input) =>
      answering('[Attachments] Error adding attachment', async () => {
        assertInsideVault(input.notePath)
        return attachments.addFromPath(input)
      }),
  )

  handleChecked(
    channels,
    'add-attachment-from-buffer',
    { schema: addAttachmentFromBufferSchema, input: (notePath, buffer, fileName) => ({ notePath, buffer, fileName }) },
    (_page, input) =>
      answering('[Attachments] Error adding attachment from buffer', async () => {
        assertInsideVault(input.notePath)
        return attachments.addFromBuffer(input).finally(countWrite)
      }),
  )

  const attachmentId = { schema: z.number(), reason: 'id must be a finite number' }
  handleChecked(channels, 'open-attachment', attachmentId, (_page, id) =>
    answering('[Attachments] Error opening attachment', () => attachments.open(id)),
  )
  handleChecked(channels, 'read-attachment-bytes', { ...attachmentId, reason: null }, (_page, id) =>
    answering(null, () => attachments.readBytes(id)),
  )

  channels.handle('choose-attachment', () =>
    answering('[Attachments] Error choosing file', async () => {
      const filePath = await desktop.dialogs.chooseFile({ title: 'Choose a file', filters: ATTACHMENT_FILTERS })
      return filePath ? { success: true, filePath } : { success: true, cancelled: true }
    }),
  )
  return { unfinishedRecordings }
}
