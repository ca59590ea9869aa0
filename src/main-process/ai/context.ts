import type { Desktop } from '#desktop'
import type { ChannelRegistry, Pages } from '../channels/index.ts'
import type { IndexDatabase } from '../database/index.ts'
import type { Indexing } from '../indexing/index.ts'
import type { GetSetting } from '../settings/index.ts'

export interface Context {
  channels: ChannelRegistry
  pages: Pages
  desktop: Desktop
  getSetting: GetSetting
  dataFolder: string
  getVaultPath(): string | null
  index: IndexDatabase
  indexing: Indexing
}
