import type { Database } from 'better-sqlite3'
import type { Desktop } from '#desktop'
import type { ChannelRegistry, Pages } from '../channels/index.ts'
import type { SettingsStore } from './settings-store.ts'
import { createSettingsSync, type SettingsSyncOptions } from './settings-sync.ts'

interface Given extends Pick<SettingsSyncOptions, 'scope' | 'getRemoteVaultId' | 'configureToolServer'> {
  channels: ChannelRegistry
  pages: Pages
  windows: { showMessage(title: string, text: string): void }
  desktop: Pick<Desktop, 'keystore'>
  index: { getDb(): Database } & Pick<SettingsSyncOptions, 'getPreference' | 'setPreference'>
  settings: SettingsStore
}

export function createSettingsSubject({
  channels,
  pages,
  windows,
  index,
  scope,
  desktop,
  settings,
  getRemoteVaultId,
  configureToolServer,
}: Given) {
  const sync = createSettingsSync({
    settings,
    connection: index.getDb(),
    scope,
    getPreference: index.getPreference,
    setPreference: index.setPreference,
    getRemoteVaultId,
    configureToolServer,
    announceQueued: () => pages.broadcast('state-sync-queued'),
  })
  settings.registerSettingsIpc(channels, sync.settingsSaved)
  sync.seed()

  return {
    start: {
      'unreadable settings'() {
        if (!settings.isUnreadable()) return
        windows.showMessage(
          'Your settings could not be read',
          `Yorv goes on with the usual ones, and keeps a copy of the old file beside ${settings.path}`,
        )
      },
      // Not awaited: the keyring may first ask the user.
      'plaintext secrets': () => void desktop.keystore.ready.then(settings.migratePlaintextSecrets),
    },
  }
}
