import type { Desktop } from '#desktop'
import { getTransactionScope } from '../database/index.ts'
import type { Context } from '../start/context.ts'
import type { SettingsStore } from './settings-store.ts'
import { createSettingsSync } from './settings-sync.ts'

interface Given extends Pick<Context, 'channels' | 'pages' | 'windows' | 'index'> {
  desktop: Pick<Desktop, 'keystore'>
  settings: SettingsStore
  getRemoteVaultId(): string | null
  configureToolServer(): void
}

export function createSettingsSubject({
  channels,
  pages,
  windows,
  index,
  desktop,
  settings,
  getRemoteVaultId,
  configureToolServer,
}: Given) {
  const connection = index.getDb()
  const sync = createSettingsSync({
    settings,
    connection,
    scope: getTransactionScope(connection),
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
