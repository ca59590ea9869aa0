import type { Desktop } from '#desktop'
import type { ChannelRegistry, Page, Pages } from '../channels/index.ts'
import type { CallbackDb, IndexDatabase } from '../database/index.ts'
import type { Indexing } from '../indexing/index.ts'
import type { GetSetting, SettingsStore } from '../settings/index.ts'
import type { Windows } from '../shell/windows.ts'
import type { SyncProjections } from '../sync-host/projections/index.ts'
import type { VaultServices } from '../vault/index.ts'

/** What the requests of the windows need. */
export interface Context extends VaultServices, Pick<SyncProjections, 'renameConnected'> {
  channels: ChannelRegistry
  pages: Pages
  getMainPage(): Page | null
  desktop: Desktop
  windows: Windows
  getSetting: GetSetting
  settings: Pick<SettingsStore, 'changeSettings'>
  dataFolder: string
  getVaultPath(): string | null
  assertInsideVault(path: string, vault?: string | null): void
  index: IndexDatabase
  getDb(): CallbackDb
  indexing: Indexing
}
