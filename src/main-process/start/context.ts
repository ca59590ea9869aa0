import type { Desktop } from '#desktop'
import type { ChannelRegistry, Page, Pages } from '../channels/types.ts'
import type { CallbackDb } from '../database/types.ts'

/** What start-up hands to every registrar; each takes the names it needs. */
export interface Context {
  channels: ChannelRegistry
  pages: Pages
  desktop: Desktop
  /** The data folder: index database, settings, logs. */
  dataFolder: string
  version: string
  packaged: boolean
  getVaultPath(): string | null
  /** Throws "Access denied: path is outside the vault". */
  assertInsideVault(path: string, vault?: string | null): void
  /** Throws "CallbackDb not initialized" when the database could not be wired. */
  getDb(): CallbackDb
  getMainPage(): Page | null
  /** Old paths of renames under way, with forward slashes: the watcher stays silent about them. */
  pendingRenames: Set<string>
  markSyncWrite(path: string, hash: string): void
  checkAndClearSyncWrite(path: string, hash: string): boolean
  getSetting<Value>(key: string, fallback: Value): Value
  setPreference(key: string, value: string): void
  getPreference(key: string): string | null
  isQuitting(): boolean
  quit(): void
}
