import { getPlatformPort } from '#core/platform/index.ts'
import { closeOverlay } from '#core/registry/overlays.ts'
import { findAppBridge } from '#core/runtime/bridge.ts'
import type { RuntimeDatabase } from '#core/runtime/database.ts'
import type { FsDriver } from '#core/runtime/files.ts'
import { getRuntime } from '#core/context/index.ts'
import { getRuntimeVaultDir } from '#core/runtime/vault-dir.ts'
import { trackEvent, type TrackEvent } from '#core/telemetry/index.ts'
import { forgetActs, uiController } from '#core/workspace/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { promoteScratchpadEntry } from './promote-scratchpad-entry.ts'
import { scratchpadRepository, type ScratchpadEntry } from './scratchpad-repository.ts'
import { scratchpadStore, type ScratchpadMode, type ScratchpadStore } from './scratchpad-store.ts'

interface ScratchpadPort {
  /** Makes the other windows load their entries again. */
  broadcastChanged(): unknown
  onChanged(callback: () => void): () => void
  onJotShown(callback: () => void): () => void
  hideJot(): Promise<boolean>
}

const nothing = () => {}

const getScratchpadPort = (): ScratchpadPort =>
  getPlatformPort<ScratchpadPort>('scratchpad') ?? {
    broadcastChanged: () => findAppBridge()?.broadcastScratchpadChanged?.(),
    onChanged: (callback) => findAppBridge()?.onScratchpadChanged?.(callback) ?? nothing,
    onJotShown: (callback) => findAppBridge()?.onScratchpadJotShown?.(callback) ?? nothing,
    hideJot: async () => (await findAppBridge()?.scratchpadJotHide?.()) ?? false,
  }

export interface ScratchpadControllerOptions extends Partial<ScratchpadPort> {
  db?: RuntimeDatabase
  fs?: FsDriver
  getVaultPath?(): string | null
  getStore?(): { getState(): ScratchpadStore }
  getPlatform?(): ScratchpadPort
  track?: TrackEvent
}

export const SCRATCHPAD_PAGE = 100

async function createScratchpadEntry(db: RuntimeDatabase, text: string): Promise<ScratchpadEntry> {
  const content = text.trim()
  if (!content) throw new Error('Scratchpad content is required')
  return scratchpadRepository.create(db, { content })
}

export function createScratchpadController(options: ScratchpadControllerOptions = {}) {
  const {
    getVaultPath = getRuntimeVaultDir,
    getStore = () => scratchpadStore,
    getPlatform = getScratchpadPort,
  } = options
  const { track = trackEvent } = options
  const db = () => options.db ?? getRuntime().adapters.db
  const fs = () => options.fs ?? getRuntime().adapters.fs
  const store = () => getStore().getState()

  /** The other windows' lists are stale for a moment at worst. */
  async function broadcast() {
    try {
      await (options.broadcastChanged ?? getPlatform().broadcastChanged)()
    } catch (error) {
      console.warn('[scratchpadController] broadcast failed:', error)
    }
  }

  const controller = {
    async load(limit = SCRATCHPAD_PAGE, offset = 0): Promise<void> {
      store().setLoading(true)
      try {
        const [entries, total] = await Promise.all([
          scratchpadRepository.list(db(), { limit, offset }),
          scratchpadRepository.count(db()),
        ])
        if (offset > 0) store().appendEntries(entries, total)
        else store().setEntries(entries, total)
      } catch (error) {
        console.error('[scratchpadController] load failed:', error)
      } finally {
        store().setLoading(false)
      }
    },

    async opened(): Promise<void> {
      track('scratchpad_opened', { mode: store().scratchpad.mode })
      await controller.load()
    },
    close: (): void => closeOverlay('scratchpad'),
    setMode: (mode: ScratchpadMode): void => store().setMode(mode),

    async create(text: string): Promise<ScratchpadEntry | null> {
      try {
        const entry = await createScratchpadEntry(db(), text)
        store().prependEntry(entry)
        track('scratchpad_entry_created')
        void broadcast()
        return entry
      } catch (error) {
        console.error('[scratchpadController] create failed:', error)
        uiController.showToast('The jot could not be saved', 'error')
        return null
      }
    },

    /** The entry goes at once and comes back when that was wrong. */
    async delete(id: number): Promise<boolean> {
      const { entries, totalCount } = store().scratchpad
      const entry = entries.find((one) => one.id === id)
      store().removeEntry(id)
      forgetActs()
      try {
        if (await scratchpadRepository.destroy(db(), id)) {
          void broadcast()
          const undo = entry && { label: 'Undo', onPress: () => void controller.restore(entry) }
          uiController.showToast('Entry deleted', 'info', undo)
          return true
        }
      } catch (error) {
        console.error('[scratchpadController] delete failed:', error)
      }
      store().setEntries(entries, totalCount)
      return false
    },

    async restore({ content, created_at: createdAt, promoted_to: notePath }: ScratchpadEntry): Promise<void> {
      try {
        const { id } = await scratchpadRepository.create(db(), { content, createdAt })
        if (notePath) await scratchpadRepository.markPromoted(db(), id, notePath)
        void broadcast()
        await controller.load()
      } catch (error) {
        console.error('[scratchpadController] restore failed:', error)
        uiController.showToast('The entry could not be restored', 'error')
      }
    },

    /** Returns the path of the note that the entry has become. */
    async promote(id: number): Promise<string | null> {
      const vaultPath = getVaultPath()
      if (!vaultPath) return null
      try {
        const { path, error } = await promoteScratchpadEntry(db(), fs(), id, vaultPath)
        if (!path) {
          uiController.showToast(`The entry could not become a note: ${error}`, 'error')
          return null
        }
        if (isLockedFilePath(path)) store().removeEntry(id)
        else store().markPromoted(id, path)
        track('scratchpad_entry_promoted')
        void broadcast()
        return path
      } catch (error) {
        console.error('[scratchpadController] promote failed:', error)
        return null
      }
    },

    onChanged: (callback: () => void) => (options.onChanged ?? getPlatform().onChanged)(callback),
    onJotShown: (callback: () => void) => (options.onJotShown ?? getPlatform().onJotShown)(callback),
    hideJot: () => (options.hideJot ?? getPlatform().hideJot)(),
  }
  return controller
}

export const scratchpadController = createScratchpadController()
