import type { Desktop } from '#desktop'
import type { ChannelRegistry, Page, Pages } from '../channels/index.ts'
import type { CallbackDb, IndexDatabase } from '../database/index.ts'
import type { DigestService } from '../digest/index.ts'
import type { Indexing } from '../indexing/index.ts'
import type { GetSetting, MainTranslator, SettingsStore, SettingsSync } from '../settings/index.ts'
import type { AttributionStore } from '../telemetry/attribution.ts'
import type { LaunchLog } from '../telemetry/launch-log.ts'
import type { MenuItem } from '../shell/menu-template.ts'
import type { Windows } from '../shell/windows.ts'
import type { ProtectionSessions } from '../vault/protection/index.ts'
import type { VaultWatcher } from '../vault/watcher/index.ts'

/** What start-up hands to every registrar and step; each takes the names it needs. */
export interface Context {
  channels: ChannelRegistry
  pages: Pages
  desktop: Desktop
  /** The data folder: index database, settings, logs. A test may have moved it. */
  dataFolder: string
  /** The folder for what a test shares with the real program, such as downloaded models. */
  platformDataFolder: string
  /** Where the program itself lies. */
  programFolder: string
  version: string
  packaged: boolean
  getVaultPath(): string | null
  /** Throws "Access denied: path is outside the vault". */
  assertInsideVault(path: string, vault?: string | null): void
  /** Every operation on the index. */
  index: IndexDatabase
  /** Keeps the index true to the files: queues, removals, embeddings. */
  indexing: Indexing
  /** Throws "CallbackDb not initialized" when the database could not be wired. */
  getDb(): CallbackDb
  getMainPage(): Page | null
  /** Old paths of renames under way, with forward slashes: the watcher stays silent about them. */
  pendingRenames: Set<string>
  markSyncWrite(path: string, hash: string): void
  checkAndClearSyncWrite(path: string, hash: string): boolean
  /** Whether sync wrote this file lately; without a mark nobody needs its hash. */
  hasSyncWriteMark(path: string): boolean
  settings: SettingsStore
  getSetting: GetSetting
  /** Resolves once it is stored. */
  setPreference(key: string, value: string): Promise<void>
  getPreference(key: string): string | null
  translate: MainTranslator['translate']
  windows: Windows
  protection: ProtectionSessions
  watcher: VaultWatcher
  launchLog: LaunchLog
  digest: DigestService
  attribution: AttributionStore
  settingsSync: SettingsSync
  /** Shows a menu where the pointer last was in the page. */
  popupMenu(page: Page, items: MenuItem[]): void
  isQuitting(): boolean
  /** Asks the program to end; what runs now still finishes. */
  quit(): void
}
