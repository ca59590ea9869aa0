import { notesController } from '#core/notes/notes-controller.ts'
import { imageServiceInstance } from '#core/platform/image-service.ts'
import { imagePaste } from './image-paste.ts'

export const imagePasteExtension = (getNotePath: () => string | null) =>
  imagePaste(getNotePath, {
    save: (bytes, fileName, notePath) => imageServiceInstance.save(bytes, fileName, notePath ?? undefined),
    editNote: notesController.rewrite,
  })
