import type { Desktop } from '#desktop'
import type { ChannelRegistry, Page } from '../channels/index.ts'
import type { Windows } from '../shell/windows.ts'

export interface Context {
  channels: ChannelRegistry
  getMainPage(): Page | null
  desktop: Desktop
  windows: Windows
  dataFolder: string
  getVaultPath(): string | null
  assertInsideVault(path: string): void
}
