import { getRuntime } from '#core/context/index.ts'
import { getPlatformPort } from '#core/platform/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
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
const createSyncSettingsFacade = ({ getAdapter = syncSettingsPort, track = trackEvent } = {}) => ({
  getTypeToggles: () => SyncSettingsStore.getTypeToggles(getAdapter()),
  setTypeToggles: (changed: Partial<SyncTypeToggles>) => SyncSettingsStore.setTypeToggles(getAdapter(), changed),
  getExcludedFolders: () => SyncSettingsStore.getExcludedFolders(getAdapter()),

  async setExcludedFolders(folders: string[], { action }: { action: 'add' | 'remove' }): Promise<SavedFolders> {
    const saved = await SyncSettingsStore.setExcludedFolders(getAdapter(), folders)
    if (saved.ok) track('sync_folder_exclusion_changed', { action, count: saved.folders.length })
    return saved
  },
})

export const legacySyncUiController = createSyncSettingsFacade()
