import { getRuntime } from '#core/context/index.ts'
import { rewriteNote } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { getPlatformPort } from '#core/platform/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { settingsService, settingsStore } from '#core/settings/index.ts'
import { getFileWatcherPort, vaultController } from '#core/vault/index.ts'
import type { QuickCaptureAdapter } from './quick-capture-notes.ts'
import type { RecentTargetsStorage } from './recent-append-targets.ts'

type Remove = () => void

/** What quick capture needs from the rest of the program. */
export interface QuickCapturePort {
  adapter: QuickCaptureAdapter
  recentTargetsStorage: RecentTargetsStorage
  shouldStoreRecentFiles(): boolean
  hide(): Promise<unknown>
  show(): Promise<unknown>
  onQuickCapture(listener: () => void): Remove
}

const nothing = () => {}

const bridgePort: QuickCapturePort = {
  adapter: {
    listNotes: async () => (await getFileWatcherPort().notes?.getAll?.()) ?? [],
    createQuickCapture: (title, content) => getRuntime().quickCaptures.create(title, content),
    appendQuickCapture: (path, content) => getRuntime().quickCaptures.append(path, content),
    getSetting: (key) => settingsStore.getState().getSetting(key),
    rewriteNote: (path, edit) => rewriteNote(path, edit, { isUndoable: true }),
    createNote: (vaultPath, title, content) =>
      notesController.create({
        vaultPath,
        title,
        isTitleFromContent: true,
        content,
        isQuickCapture: true,
        defaultLocation: 'inbox',
      }),
    async refresh() {
      await settingsService.load()
      return vaultController.adoptStoredVault()
    },
  },
  recentTargetsStorage: {
    getItem: (key) => localStorage.getItem(key),
    setItem: (key, value) => localStorage.setItem(key, value),
  },
  shouldStoreRecentFiles: () => settingsStore.getState().getSetting('privacy.storeRecentFiles'),
  hide: async () => findAppBridge()?.quickCaptureHide?.(),
  show: async () => findAppBridge()?.showQuickCapture?.(),
  onQuickCapture: (listener) => findAppBridge()?.onQuickCapture?.(listener) ?? nothing,
}

export const quickCapturePort = (): QuickCapturePort => getPlatformPort<QuickCapturePort>('quickCapture') ?? bridgePort
