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

/** All settings of a kind are stored together, so each change has to begin with the result of the last one. */
const afterLast = createSerialQueue()

/** What of a vault takes part in sync. */
export const legacySyncUiController = {
  getTypeToggles: () => SyncSettingsStore.getTypeToggles(syncSettingsPort()),
  setTypeToggles: (changed: Partial<SyncTypeToggles>) =>
    afterLast(() => SyncSettingsStore.setTypeToggles(syncSettingsPort(), changed)),
  getExcludedFolders: () => SyncSettingsStore.getExcludedFolders(syncSettingsPort()),

  setExcludedFolders: (edit: (known: string[]) => string[], { action }: { action: 'add' | 'remove' }) =>
    afterLast(async (): Promise<SavedFolders> => {
      const known = await SyncSettingsStore.getExcludedFolders(syncSettingsPort())
      const saved = await SyncSettingsStore.setExcludedFolders(syncSettingsPort(), edit(known))
      if (saved.ok) trackEvent('sync_folder_exclusion_changed', { action, count: saved.folders.length })
      return saved
    }),
}
