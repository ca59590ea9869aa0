import type { VaultEntry } from '#shared/channels/index.ts'
import { requireAppBridge } from './bridge.ts'

export interface VaultListener {
  added(entry: VaultEntry): void
  changed(entry: VaultEntry): void
  deleted(path: string): void
  renamed(oldPath: string, newPath: string): void
  failed(vaultPath: string): void
}

/** Tells what happens in the vault, also outside of Yorv. Returns what ends it. */
export function watchVault(vaultPath: string, listener: VaultListener): () => void {
  const bridge = requireAppBridge()
  const removers = [
    bridge.onFileAdded((entry) => listener.added(entry)),
    bridge.onFileChanged((entry) => listener.changed(entry)),
    bridge.onFileDeleted(({ path }) => listener.deleted(path)),
    bridge.onFileRenamed(({ oldPath, newPath }) => listener.renamed(oldPath, newPath)),
    bridge.onFileWatchError((error) => listener.failed(error.vaultPath)),
  ]
  bridge.startWatching(vaultPath).catch((error: unknown) => {
    console.error('[VaultEvents] startWatching failed:', error)
    listener.failed(vaultPath)
  })
  return () => removers.forEach((remove) => remove())
}
