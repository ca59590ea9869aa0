import { getRuntime } from '../context/runtime-context.ts'
import type { FsDriver } from '../runtime/files.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { trackEvent } from '../telemetry/track-event.ts'
import { appStore } from '../workspace/app-store.ts'
import { CreateExcalidrawFileService, type DrawingFileResult } from './create-drawing-file-service.ts'
import { excalidrawDrawingFile } from './drawing-file.ts'
import type { ExcalidrawScene } from './scene.ts'

interface CanvasControllerOptions {
  fs: FsDriver
  getVaultPath(): string | null
  getSetting(key: 'files.attachmentFolder' | 'files.attachmentSubfolder'): string
}

/** Creates and reads drawings, and reports how they are used. An open drawing is saved by its session. */
export const createCanvasController = ({ fs, getVaultPath, getSetting }: CanvasControllerOptions) => ({
  /** In the attachment folder of the note, or in that of the vault. */
  create: (notePath: string | null, fileName?: string): Promise<DrawingFileResult> =>
    CreateExcalidrawFileService.call(fs, {
      vaultPath: getVaultPath(),
      notePath,
      fileName,
      attachmentFolder: getSetting('files.attachmentFolder'),
      attachmentSubfolder: getSetting('files.attachmentSubfolder'),
    }),
  read: (path: string): Promise<ExcalidrawScene | null> => excalidrawDrawingFile.read(fs, path),
  opened: () => void trackEvent('canvas_opened'),
  saved: (elementCount: number) => void trackEvent('canvas_saved', { element_count: elementCount }),
  modalOpened: () => void trackEvent('canvas_modal_opened'),
  createdViaSlash: (autoOpen: boolean) => void trackEvent('canvas_created_via_slash', { auto_open: autoOpen }),
})

export const canvasController = createCanvasController({
  fs: getRuntime().adapters.fs,
  getVaultPath: () => appStore.getState().vaultPath,
  getSetting: (key) => settingsStore.getState().getSetting(key),
})
