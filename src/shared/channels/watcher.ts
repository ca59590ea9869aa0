import { event, request } from './define.ts'

/** A new or changed entry of the vault, as windows hear of it. */
export interface VaultEntry {
  name: string
  path: string
  isDirectory: boolean
  isSymbolicLink?: boolean
  modified: Date
  created: Date
  size: number
}

/** A folder or vault file, as the listing of a whole vault gives it. */
export interface ScannedEntry extends Omit<VaultEntry, 'isSymbolicLink'> {
  /** Only there for folders that hold a protection manifest. */
  protected?: true
}

/** What happens to the vault from outside. */
export const watcherChannels = {
  /** False when another start or stop came in between, or the vault could not be watched. */
  startWatching: request<(path: string) => boolean>()('start-watching'),
  stopWatching: request<() => unknown>()('stop-watching'),
  scanVault: request<(path: string) => ScannedEntry[]>()('scan-vault'),
  onFileWatchError: event<{ vaultPath: string }>()('file-watch-error'),
  onFileAdded: event<VaultEntry>()('file-added'),
  onFileChanged: event<VaultEntry>()('file-changed'),
  onFileDeleted: event<{ path: string }>()('file-deleted'),
  onFileRenamed: event<{ oldPath: string; newPath: string }>()('file-renamed'),
}
