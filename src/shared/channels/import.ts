import { event, request } from './define.ts'

/** Import of a vault from another notes program. */
export const importChannels = {
  obsidianImportSelectVault: request<(...args: any[]) => unknown>()('obsidian-import-select-vault'),
  obsidianImportRun: request<(...args: any[]) => unknown>()('obsidian-import-run'),
  onObsidianImportProgress: event<{ phase: string; current: number; total: number; fileName: string }>()('obsidian-import:progress'),
}
