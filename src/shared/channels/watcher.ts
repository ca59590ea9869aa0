import { event, request } from './define.ts'

/** A new or changed entry of the vault, as windows hear of it. */
export interface VaultEntry {
  name: string
  path: string
  isDirectory: boolean
  modified: Date
  created: Date
  size: number
}

/** What happens to the vault from outside. */
export const watcherChannels = {
  startWatching: request<(path: string) => unknown>()('start-watching'),
  stopWatching: request<() => unknown>()('stop-watching'),
  scanVault: request<(path: string) => unknown>()('scan-vault'),
  onFileWatchError: event<{ vaultPath: string }>()('file-watch-error'),
  onFileAdded: event<VaultEntry>()('file-added'),
  onFileChanged: event<VaultEntry>()('file-changed'),
  onFileDeleted: event<{ path: string }>()('file-deleted'),
  onFileRenamed: event<{ oldPath: string; newPath: string }>()('file-renamed'),
}
