import type { Desktop } from '#desktop'
import type { ChannelRegistry } from '../channels/index.ts'
import type { IndexDatabase } from '../database/index.ts'
import type { Indexing } from '../indexing/index.ts'
import type { GetSetting } from '../settings/index.ts'
import type { Translate } from '../shell/tray.ts'
import type { Windows } from '../shell/windows.ts'
import type { VaultWatcher } from '../watcher/vault-watcher.ts'
import type { VaultServices } from '../vault/index.ts'

export interface Context extends Pick<VaultServices, 'protection'>, Pick<VaultWatcher, 'nameCheck'> {
  /** Whether sync brings the files of other devices into the open vault. */
  isVaultShared(): Promise<boolean>
  channels: ChannelRegistry
  desktop: Desktop
  windows: Pick<Windows, 'showMainWindow'>
  translate: Translate
  getSetting: GetSetting
  dataFolder: string
  getVaultPath(): string | null
  assertInsideVault(path: string, vault?: string): void
  index: IndexDatabase
  indexing: Indexing
}
