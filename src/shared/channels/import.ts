import { event, request } from './define.ts'

export interface ImportedPreferences {
  theme: 'light' | 'dark' | null
  /** Key combinations such as "mod+shift+f", by the id of the shortcut's setting. */
  hotkeys: Record<string, string>
}

export interface ObsidianImportOptions {
  sourcePath: string
  /** Uses the folder of the notes as the vault, without copying them. */
  useAsVault: boolean
  importImages: boolean
  importPdfs: boolean
  importExcalidraw: boolean
  importPreferences: boolean
}

export interface ObsidianImportCounts {
  markdownCount: number
  imageCount: number
  pdfCount: number
  excalidrawCount: number
}

export interface ObsidianImportResult extends ObsidianImportCounts {
  success: boolean
  preferencesImported: boolean
  errors: string[]
  preferences?: ImportedPreferences
}

export type ObsidianVaultChoice =
  | { success: true; path: string; isObsidianVault: boolean; stats: ObsidianImportCounts }
  | { success: false; canceled?: true; error?: string }

export interface ObsidianImportProgress {
  phase: 'markdown' | 'images' | 'pdfs' | 'excalidraw' | 'complete'
  current: number
  total: number
  /** The current file; undefined if the progress is that of a whole phase. */
  fileName?: string
}

/** Import of a vault from another notes program. */
export const importChannels = {
  obsidianImportSelectVault: request<() => ObsidianVaultChoice>()('obsidian-import-select-vault'),
  obsidianImportRun: request<(options: ObsidianImportOptions) => ObsidianImportResult>()('obsidian-import-run'),
  onObsidianImportProgress: event<ObsidianImportProgress>()('obsidian-import:progress'),
}
