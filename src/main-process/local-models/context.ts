import type { ChannelRegistry } from '../channels/index.ts'
import type { GetSetting, SettingsStore } from '../settings/index.ts'

export interface Context {
  channels: ChannelRegistry
  getSetting: GetSetting
  platformDataFolder: string
  settings: Pick<SettingsStore, 'onChange'>
}
