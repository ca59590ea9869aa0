import { event, request } from './define.ts'

/** A new or changed entry of the vault, as sent to the windows. */
export interface VaultEntry {
  name: string
  path: string
  isDirectory: boolean
  isSymbolicLink?: boolean
  modified: Date
  created: Date
  size: number
}

/** A folder or file in the listing of a whole vault. */
export interface ScannedEntry extends Omit<VaultEntry, 'isSymbolicLink'> {
  /** Set only for folders with a protection manifest. */
  protected?: true
}

/** Changes of the vault by other programs. */
export const watcherChannels = {
  /** Returns false if another start or stop has replaced this one, or the vault can't be watched. */
  startWatching: request<(path: string) => boolean>()('start-watching'),
  stopWatching: request<() => unknown>()('stop-watching'),
  scanVault: request<(path: string) => ScannedEntry[]>()('scan-vault'),
  /** How many files lie in these folders that no list shows. */
  countUnlistedFiles: request<(folders: string[]) => number>()('count-unlisted-files'),
  onFileWatchError: event<{ vaultPath: string; isMissing?: true }>()('file-watch-error'),
  /** The folder was gone or is another one. It must be listed and watched anew. */
  onVaultReturned: event<{ vaultPath: string }>()('vault-returned'),
  onFileAdded: event<VaultEntry>()('file-added'),
  onFileChanged: event<VaultEntry>()('file-changed'),
  onFileDeleted: event<{ path: string }>()('file-deleted'),
  onFileRenamed: event<{ oldPath: string; newPath: string }>()('file-renamed'),
}
