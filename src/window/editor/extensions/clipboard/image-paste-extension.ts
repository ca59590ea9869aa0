import { notesController } from '#core/notes/notes-controller.ts'
import { findAppBridge } from '#core/runtime/bridge.ts'
import { openEditorRegistry } from '#core/note-files/open-editor-registry.ts'
import { imagePaste, type ImagePastePorts } from './image-paste.ts'

const desktop: ImagePastePorts = {
  save: async (bytes, fileName, notePath) =>
    (await findAppBridge()?.saveImage?.(bytes, fileName, notePath ?? undefined)) ?? {
      success: false,
      error: 'Image save unavailable',
    },
  editNote: (path, change) =>
    openEditorRegistry.run(async () => {
      const text = await notesController.read(path)
      const changed = text === null ? null : change(text)
      if (changed !== null) await notesController.write(path, changed, { index: true })
    }, path),
}

export const imagePasteExtension = (getNotePath: () => string | null) => imagePaste(getNotePath, desktop)
