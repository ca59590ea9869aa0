import { getRuntime } from '#core/context/index.ts'
import { getPlatformPort } from '#core/platform/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import {
  type SavedFolders,
  type SyncSettingsAdapter,
  SyncSettingsStore,
  type SyncTypeToggles,
} from '#shared/sync/index.ts'

function syncSettingsPort(): SyncSettingsAdapter {
  const given = getPlatformPort<SyncSettingsAdapter>('syncSettings')
  if (given) return given
  const { syncTypeToggles, syncExcludedFolders } = getRuntime()
  return { ...syncTypeToggles, ...syncExcludedFolders }
}

/** What of a vault takes part in sync. */
function createSyncSettingsFacade({ getAdapter = syncSettingsPort, track = trackEvent } = {}) {
  /** All settings of a kind are stored together, so each change has to begin with the result of the last one. */
  const afterLast = createSerialQueue()

  return {
    getTypeToggles: () => SyncSettingsStore.getTypeToggles(getAdapter()),
    setTypeToggles: (changed: Partial<SyncTypeToggles>) =>
      afterLast(() => SyncSettingsStore.setTypeToggles(getAdapter(), changed)),
    getExcludedFolders: () => SyncSettingsStore.getExcludedFolders(getAdapter()),

    setExcludedFolders: (edit: (known: string[]) => string[], { action }: { action: 'add' | 'remove' }) =>
      afterLast(async (): Promise<SavedFolders> => {
        const known = await SyncSettingsStore.getExcludedFolders(getAdapter())
        const saved = await SyncSettingsStore.setExcludedFolders(getAdapter(), edit(known))
        if (saved.ok) track('sync_folder_exclusion_changed', { action, count: saved.folders.length })
        return saved
      }),
  }
}

export const legacySyncUiController = createSyncSettingsFacade()
