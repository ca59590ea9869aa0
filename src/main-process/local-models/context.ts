import type { ChannelRegistry } from '../channels/index.ts'
import type { GetSetting } from '../settings/index.ts'

export interface Context {
  channels: ChannelRegistry
  getSetting: GetSetting
  platformDataFolder: string
}
