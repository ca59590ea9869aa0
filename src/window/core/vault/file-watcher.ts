import { findAppBridge } from '../runtime/bridge.ts'
import { refreshBus } from './refresh-bus.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { appStore } from '../workspace/app-store.ts'
import { startFileWatchReaction, type FileWatchDependencies } from './file-watch-reaction.ts'
import { noteMoveEvents } from '../notes/note-move-events.ts'
import { notesController } from '../notes/notes-controller.ts'
import { tagsController } from '../tags/tags-controller.ts'
import { featureService, registerFeatureService } from '../registry/feature-services.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { vaultFileEvents } from './vault-file-events.ts'

declare module '../registry/feature-services.ts' {
  interface FeatureServices {
    'vault-watch': {
      /** Lists the vault again, and watches it with the current settings. */
      beginAnew(): void
    }
  }
}

const FULL = 'The disk with the index is full. Search catches up by itself once there is room.'

const dependencies: FileWatchDependencies = {
  events: vaultFileEvents,
  notes: notesController,
  getNotes: () => appStore.getState().notes,
  isAutoActivating: () => settingsStore.getState().getSetting('files.inboxAutoActivate'),
  refreshBus,
  noteMoveEvents,
  reloadTasks: () =>
    void featureService('task-lists')
      ?.loadAll()
      .catch((error) => console.error('[fileWatcher] tasks failed:', error)),
  followBoards: (paths) =>
    void featureService('boards')
      ?.index(paths)
      .catch((error) => console.error('[fileWatcher] boards failed:', error)),
  refreshTags: tagsController.refreshSoon,
  showError(message) {
    if (!isIndexFull) uiController.showToast(message, 'error')
  },
}

/** While the disk is full, this explains every other failure of the index. */
let isIndexFull = false

/**
 * Watches the open vault from the main window, also after a switch to another vault. Returns a function that ends this.
 */
export function fileWatcher(): () => void {
  let stop: (() => void) | undefined
  let watched: string | null = null

  function follow({ vaultPath: path, onboardingComplete }: { vaultPath: string | null; onboardingComplete: boolean }) {
    // During the first run the main process may not know the vault yet.
    const vaultPath = onboardingComplete ? path : null
    if (vaultPath === watched) return
    watched = vaultPath
    stop?.()
    stop = vaultPath && vaultFileEvents.isAvailable() ? startFileWatchReaction(vaultPath, dependencies) : undefined
  }

  function beginAnew() {
    watched = null
    follow(appStore.getState())
  }

  function indexFull(news: { isFull: boolean }) {
    isIndexFull = news.isFull
    if (isIndexFull) return uiController.showToast(FULL, 'error')
    // The new listing finds all changes that were missed.
    beginAnew()
  }

  const findUnreported = () =>
    void findAppBridge()
      ?.findUnreportedChanges?.()
      .catch((error) => console.warn('[fileWatcher] The vault was not listed again:', error))
  addEventListener('focus', findUnreported)

  registerFeatureService('vault-watch', { beginAnew })
  const removers = [
    appStore.subscribe(follow),
    findAppBridge()?.onIndexFull?.(indexFull),
    findAppBridge()?.onVaultReturned?.(({ vaultPath }) => vaultPath === watched && beginAnew()),
  ]
  follow(appStore.getState())
  return () => {
    removeEventListener('focus', findUnreported)
    for (const remove of removers) remove?.()
    stop?.()
  }
}
