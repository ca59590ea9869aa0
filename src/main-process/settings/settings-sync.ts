import type { Database } from 'better-sqlite3'
import type { StoredSettings } from '#shared/settings'
import type { SettingsStore } from './settings-store.ts'
import { parseSyncedSettings, sameSettings, serializeSyncedSettings, SYNCED_SETTINGS_KEY } from './synced-settings.ts'

export interface SettingsSyncOptions {
  settings: Pick<SettingsStore, 'readSettingsFile' | 'portableSettingsSnapshot' | 'sealSecret'>
  connection: Database
  /** Runs work on the connection in its turn. */
  scope: { step<Result>(work: () => Result): Promise<Result> }
  getPreference(key: string): string | null
  setPreference(key: string, value: string): void
  /** The cloud vault that the open vault is bound to, if any. */
  getRemoteVaultId(): string | null | Promise<string | null>
  configureToolServer(): void
  announceQueued(): void
}

export interface SettingsSync {
  /** Given to the settings store: runs after every save of a window. */
  settingsSaved(portable: StoredSettings): void
  /** Remembers the settings as they are at the start, so that only later changes are queued. */
  seed(): void
}

export function createSettingsSync(options: SettingsSyncOptions): SettingsSync {
  const { settings, connection, scope, getPreference, setPreference } = options

  const remember = (portable: StoredSettings) =>
    setPreference(SYNCED_SETTINGS_KEY, serializeSyncedSettings(settings, portable, Date.now()))

  function isQueued(portable: StoredSettings): boolean {
    const queued = parseSyncedSettings(settings, getPreference(SYNCED_SETTINGS_KEY))
    return queued !== null && sameSettings(queued.settings, portable)
  }

  async function queue(portable: StoredSettings): Promise<void> {
    const remoteVaultId = await options.getRemoteVaultId()
    if (!remoteVaultId) return
    const queued = await scope.step(() => {
      if (isQueued(portable)) return false
      remember(portable)
      connection
        .prepare(
          `INSERT OR REPLACE INTO state_sync_queue (vault_id, entity_key, queued_at, attempts)
           VALUES (?, 'settings:user', ?, 0)`,
        )
        .run(remoteVaultId, Date.now())
      return true
    })
    if (queued) options.announceQueued()
  }

  return {
    settingsSaved(portable) {
      options.configureToolServer()
      // Not awaited: the window that saves may itself hold the database's turn.
      queue(portable).catch((error) => console.error('[Settings] Failed to queue the settings for sync:', error))
    },

    seed() {
      try {
        const stored = settings.readSettingsFile()
        if (Object.keys(stored).length === 0 || getPreference(SYNCED_SETTINGS_KEY)) return
        remember(settings.portableSettingsSnapshot(stored))
      } catch {
        // The next save queues the settings then.
      }
    },
  }
}
