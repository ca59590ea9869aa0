import type { ChannelRegistry, Pages } from '../channels/index.ts'
import type { IndexDatabase } from '../database/index.ts'
import type { Indexing } from '../indexing/index.ts'
import type { GetSetting } from '../settings/index.ts'
import type { VaultServices } from '../vault/index.ts'

export interface Context extends Pick<VaultServices, 'pendingRenames'> {
  channels: ChannelRegistry
  pages: Pages
  getSetting: GetSetting
  index: IndexDatabase
  indexing: Indexing
}
