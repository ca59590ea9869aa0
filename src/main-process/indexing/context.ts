import type { ChannelRegistry, Pages } from '../channels/index.ts'
import type { IndexDatabase } from '../database/index.ts'
import type { GetSetting } from '../settings/index.ts'
import type { Windows } from '../shell/windows.ts'

export interface Context {
  channels: ChannelRegistry
  pages: Pages
  windows: Windows
  getSetting: GetSetting
  platformDataFolder: string
  getVaultPath(): string | null
  assertInsideVault(path: string): void
  index: IndexDatabase
}
