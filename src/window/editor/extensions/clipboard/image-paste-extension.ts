import { tellOfOpenFiles } from '#core/notes/tell-open-files.ts'
import { imageServiceInstance } from '#core/platform/image-service.ts'
import { imagePaste } from './image-paste.ts'

export const imagePasteExtension = (getNotePath: () => string | null) =>
  imagePaste(getNotePath, {
    async save(bytes, fileName, notePath) {
      const saved = await imageServiceInstance.save(bytes, fileName, notePath ?? undefined)
      if (saved.success && !saved.isEncrypted) tellOfOpenFiles(notePath)
      return saved
    },
  })
