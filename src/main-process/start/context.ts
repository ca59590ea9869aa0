import type { Desktop } from '#desktop'
import type { ChannelRegistry, Page, Pages } from '../channels/index.ts'
import type { CallbackDb, IndexDatabase } from '../database/index.ts'
import type { Indexing } from '../indexing/index.ts'
import type { GetSetting, MainTranslator } from '../settings/index.ts'
import type { Windows } from '../shell/windows.ts'

/**
 * What every subject may ask for; each takes the names it needs. The services of one subject that another needs are
 * no part of it: `subjects.ts` hands them over.
 */
export interface Context {
  channels: ChannelRegistry
  pages: Pages
  getMainPage(): Page | null
  desktop: Desktop
  windows: Windows
  translate: MainTranslator['translate']
  getSetting: GetSetting
  /** Holds the index, the settings and all else that the program keeps for itself. */
  dataFolder: string
  /** The folder for what a test shares with the real program, such as downloaded models. */
  platformDataFolder: string
  getVaultPath(): string | null
  /** Throws "Access denied: path is outside the vault". */
  assertInsideVault(path: string, vault?: string | null): void
  /** Every operation on the index. */
  index: IndexDatabase
  /** Throws "CallbackDb not initialized" when the database could not be wired. */
  getDb(): CallbackDb
  /** Keeps the index true to the files: queues, removals, embeddings. */
  indexing: Indexing
}
