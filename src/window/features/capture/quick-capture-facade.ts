import { noteRecords } from '#core/note-files/index.ts'
import { trackEvent, type TrackEvent } from '#core/telemetry/track-event.ts'
import { appStore } from '#core/workspace/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { mirrorQuickCaptureToInbox, trackQuickCaptureError } from './mirror-quick-capture-to-inbox.ts'
import { quickCaptureNotes, type QuickCapturePanelState, type QuickCaptureResult } from './quick-capture-notes.ts'
import { quickCapturePort, type QuickCapturePort } from './quick-capture-port.ts'
import { recentAppendTargets } from './recent-append-targets.ts'

interface QuickCaptureFacadeOptions {
  getPlatform?(): QuickCapturePort
  recordInboxCapture?(text: string, notePath?: string): Promise<void>
  track?: TrackEvent
}

/** What both capture screens do: the dialog of the main window and the page of the small one. */
export function createQuickCaptureFacade(options: QuickCaptureFacadeOptions = {}) {
  const { getPlatform: port = quickCapturePort, track = trackEvent } = options
  const { recordInboxCapture = (text, notePath) => mirrorQuickCaptureToInbox(text, notePath, track) } = options

  async function captured(
    result: QuickCaptureResult,
    text: string,
    path: string | undefined,
    used: { mode: 'new' | 'append'; source?: string },
  ): Promise<QuickCaptureResult> {
    if (!result.success) return result
    track('quick_capture_used', used)
    // The words of a protected note must not be stored anywhere else.
    if (!path || !isLockedFilePath(path)) await recordInboxCapture(text, path)
    return result
  }

  return {
    async loadPanelState(): Promise<QuickCapturePanelState> {
      try {
        return await quickCaptureNotes.loadPanelState(port().adapter)
      } catch (error) {
        console.warn('[quickCapture] failed to load settings; keeping defaults', error)
        trackQuickCaptureError(error, track)
        return { notes: [], mode: 'new', storeRecentFiles: true }
      }
    },
    async createStandalone(content: string): Promise<QuickCaptureResult> {
      const result = await quickCaptureNotes.createStandalone(port().adapter, content)
      return captured(result, content, result.path, { mode: 'new' })
    },
    async appendPlain(path: string, content: string): Promise<QuickCaptureResult> {
      const result = await quickCaptureNotes.appendPlain(port().adapter, path, content)
      return captured(result, content, path, { mode: 'append' })
    },
    async createNote(vaultPath: string | null, content: string, source?: string): Promise<QuickCaptureResult> {
      const result = await quickCaptureNotes.createNote(port().adapter, vaultPath, content)
      return captured(result, content, result.path, source ? { mode: 'new', source } : { mode: 'new' })
    },
    async appendTimestamped(path: string, content: string): Promise<QuickCaptureResult> {
      const result = await quickCaptureNotes.appendTimestamped(port().adapter, path, content)
      return captured(result, content, path, { mode: 'append' })
    },

    loadRecentTargets: (): string[] =>
      port().shouldStoreRecentFiles() ? recentAppendTargets.load(port().recentTargetsStorage) : [],
    rememberRecentTarget(path: string): void {
      if (port().shouldStoreRecentFiles()) recentAppendTargets.save(port().recentTargetsStorage, path)
    },

    /** Loads settings and vault again, since the small window doesn't follow them while it is hidden. */
    async loadOverlayData(): Promise<void> {
      const { vaultPath, setNotes } = appStore.getState()
      const current = await port().adapter.refresh?.()
      if (current !== vaultPath) setNotes([])
    },
    /** Loaded separately: only appending needs the notes, and a large vault takes a moment. */
    async loadNotes(): Promise<void> {
      const listed = await quickCaptureNotes.listNotes(port().adapter)
      const notes = listed.map(({ path, modified }) => noteRecords.fromPath(path, '', new Date(modified ?? 0)))
      appStore.getState().setNotes(notes)
    },
    hide: () => port().hide(),
    show: () => port().show(),
    onQuickCapture: (listener: () => void) => port().onQuickCapture(listener),
  }
}

export const quickCaptureFacade = createQuickCaptureFacade()
