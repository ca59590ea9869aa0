import type { Desktop } from '#desktop'
import type { ChannelRegistry, Page } from '../channels/index.ts'
import type { CallbackDb, IndexDatabase } from '../database/index.ts'
import type { Indexing } from '../indexing/index.ts'

export interface Context {
  channels: ChannelRegistry
  getMainPage(): Page | null
  desktop: Desktop
  dataFolder: string
  getVaultPath(): string | null
  index: IndexDatabase
  getDb(): CallbackDb
  indexing: Indexing
}
