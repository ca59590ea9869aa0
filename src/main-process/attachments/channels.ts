import { randomUUID } from 'node:crypto'
import type { FileFilter } from '#desktop'
import {
  addAttachmentFromBufferSchema,
  addAttachmentSchema,
  logIpcValidationRejection,
  saveImageSchema,
} from '../channels/index.ts'
import { getTransactionScope } from '../database/index.ts'
import type { Context } from '../start/context.ts'
import { createLockedFileApi } from '../vault/files/index.ts'
import { answering } from './answering.ts'
import { createAttachmentPaths } from './attachment-paths.ts'
import { createAttachmentService } from './attachment-service.ts'
import { createImageSaver } from './image-saver.ts'
import { registerVoiceHandlers } from './voice/channels.ts'

const PICTURES = ['png', 'jpg', 'jpeg', 'gif', 'svg', 'webp']
const IMAGE_FILTERS: FileFilter[] = [{ name: 'Images', extensions: [...PICTURES, 'bmp'] }]
const ATTACHMENT_FILTERS: FileFilter[] = [
  { name: 'All Files', extensions: ['*'] },
  { name: 'Documents', extensions: ['pdf', 'doc', 'docx', 'xls', 'xlsx', 'ppt', 'pptx', 'txt', 'md'] },
  { name: 'Images', extensions: PICTURES },
  { name: 'Archives', extensions: ['zip', 'rar', '7z', 'tar', 'gz'] },
]

const INVALID = { success: false, error: 'invalid input' } as const

export function registerAttachmentHandlers(context: Context): void {
  const { channels, desktop, index, getVaultPath, assertInsideVault } = context
  const files = createLockedFileApi()
  const paths = createAttachmentPaths(context)
  const { step } = getTransactionScope(index.getDb())

  const images = createImageSaver({ files, attachmentDir: paths.attachmentDir })
  const covers = createImageSaver({ files, attachmentDir: paths.coversDir })
  const attachments = createAttachmentService({
    files,
    attachments: {
      attachmentsDir: paths.attachmentsDir,
      create: (...row) => step(() => index.addAttachment(...row)),
      show: (id) => step(() => index.getAttachmentById(id)),
    },
    async openPath(path) {
      const refusal = await desktop.openPath(path)
      if (refusal) throw new Error(refusal)
    },
    makeId: () => randomUUID().slice(0, 8),
  })

  registerVoiceHandlers({ ...context, files, attachmentsDir: paths.attachmentsDir })

  channels.handle('save-image', (_page, buffer, originalName, notePath) => {
    const input = saveImageSchema.safeParse({ buffer, originalName, notePath: notePath ?? undefined })
    if (!input.success) {
      logIpcValidationRejection('save-image', input.error)
      return INVALID
    }
    return answering('[Image] Error saving image', async () => {
      if (input.data.notePath) assertInsideVault(input.data.notePath)
      return images.saveBytes({ ...input.data, vaultPath: getVaultPath() })
    })
  })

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

  channels.handle('add-attachment', (_page, notePath, sourceFilePath) => {
    const input = addAttachmentSchema.safeParse({ notePath, sourceFilePath })
    if (!input.success) {
      logIpcValidationRejection('add-attachment', input.error)
      return INVALID
    }
    return answering('[Attachments] Error adding attachment', async () => {
      assertInsideVault(notePath)
      return attachments.addFromPath(input.data)
    })
  })

  channels.handle('add-attachment-from-buffer', (_page, notePath, buffer, fileName) => {
    const input = addAttachmentFromBufferSchema.safeParse({ notePath, buffer, fileName })
    if (!input.success) {
      logIpcValidationRejection('add-attachment-from-buffer', input.error)
      return INVALID
    }
    return answering('[Attachments] Error adding attachment from buffer', async () => {
      assertInsideVault(notePath)
      return attachments.addFromBuffer(input.data)
    })
  })

  channels.handle('open-attachment', (_page, id) => {
    if (!Number.isFinite(id)) {
      logIpcValidationRejection('open-attachment', 'id must be a finite number')
      return INVALID
    }
    return answering('[Attachments] Error opening attachment', () => attachments.open(id))
  })

  channels.handle('read-attachment-bytes', async (_page, id) => {
    if (!Number.isFinite(id)) return INVALID
    return answering(null, () => attachments.readBytes(id))
  })

  channels.handle('choose-attachment', () =>
    answering('[Attachments] Error choosing file', async () => {
      const filePath = await desktop.dialogs.chooseFile({ title: 'Choose a file', filters: ATTACHMENT_FILTERS })
      return filePath ? { success: true, filePath } : { success: true, cancelled: true }
    }),
  )
}
