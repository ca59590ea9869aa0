import { isLockedFilePath, LOCKED_FILE_MESSAGE, pathBaseName } from '#shared/paths/index.ts'
import { linkName } from '../note-files/note-names.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { createFsDriver, type FsDriver } from '../runtime/files.ts'
import { uiController } from '../workspace/index.ts'
import { trackEvent as track, type TrackEvent } from '../telemetry/track-event.ts'
import { exportNote, type ExportAdapter, type ExportFormat, type ExportResult, type ShowToast } from './export-note.ts'

interface ExportPort {
  fs: Pick<FsDriver, 'readFile' | 'exists'>
  adapter: ExportAdapter
}

let files: FsDriver | undefined

const getExportPort = (): ExportPort =>
  getPlatformPort<ExportPort>('export') ?? { fs: (files ??= createFsDriver()), adapter: findAppBridge() ?? {} }

export interface ExportControllerOptions extends Partial<ExportPort> {
  showToast?: ShowToast
  trackEvent?: TrackEvent
  getPlatform?(): ExportPort
}

export function createExportController(options: ExportControllerOptions = {}) {
  const { showToast = uiController.showToast, trackEvent = track, getPlatform = getExportPort } = options
  const getFiles = () => options.fs ?? getPlatform().fs
  const getAdapter = () => options.adapter ?? getPlatform().adapter

  const controller = {
    exportNote: (
      format: ExportFormat,
      title: string,
      content: string,
      notePath?: string | null,
    ): Promise<ExportResult> => exportNote(getAdapter(), getFiles(), showToast, { format, title, content, notePath }),

    async exportFromPath(path: string, format: ExportFormat): Promise<ExportResult> {
      const content = await getFiles().readFile(path)
      if (isLockedFilePath(path) && content === LOCKED_FILE_MESSAGE) throw new Error(content)
      const name = path.endsWith('/') ? '' : pathBaseName(path)
      return controller.exportNote(format, linkName(name || 'Untitled'), content, path)
    },

    async printHtml(html: string): Promise<boolean> {
      const adapter = getAdapter()
      if (!adapter.printNote) {
        showToast('Printing is not available here', 'error')
        return false
      }
      const { success, error } = await adapter.printNote(html)
      if (error) showToast(`Export failed: ${error}`, 'error')
      return success
    },

    async exportPresentationPdf(html: string, suggestedName: string): Promise<ExportResult> {
      const adapter = getAdapter()
      if (!adapter.exportPresentationPdf) return { success: false, error: 'Presentation export unavailable' }
      return adapter.exportPresentationPdf(html, suggestedName)
    },

    presentationStarted: (slideCount: number, source = 'unknown') =>
      trackEvent('presentation_started', { slide_count: slideCount, source }),

    presentationEnded: (run: { durationMs: number; slideCount: number; slidesViewed: number; source?: string }) =>
      trackEvent('presentation_ended', {
        duration_ms: run.durationMs,
        slide_count: run.slideCount,
        slides_viewed: run.slidesViewed,
        source: run.source ?? 'unknown',
      }),

    presentationExportedPdf: (slideCount: number) =>
      trackEvent('presentation_exported_pdf', { slide_count: slideCount }),

    onTriggerExport: (listener: (format: 'pdf' | 'html' | 'markdown') => void): (() => void) =>
      getAdapter().onTriggerExport?.(listener) ?? (() => {}),
  }
  return controller
}

export const exportController = createExportController()
