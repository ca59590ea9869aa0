import { notesController } from '#core/notes/notes-controller.ts'
import { findAppBridge } from '#core/runtime/bridge.ts'
import { imagePaste, type ImagePastePorts } from './image-paste.ts'

const desktop: ImagePastePorts = {
  save: async (bytes, fileName, notePath) =>
    (await findAppBridge()?.saveImage?.(bytes, fileName, notePath ?? undefined)) ?? {
      success: false,
      error: 'Image save unavailable',
    },
  editNote: notesController.rewrite,
}

export const imagePasteExtension = (getNotePath: () => string | null) => imagePaste(getNotePath, desktop)
