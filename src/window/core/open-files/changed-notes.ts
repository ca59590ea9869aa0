import { openEditorRegistry } from '../note-files/open-editor-registry.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { vaultFileEvents } from '../vault/vault-file-events.ts'

export interface ChangedNote {
  path: string
  /** Set only for writes by this program. */
  version?: string
}

const listeners = new Set<(note: ChangedNote) => void>()
let isFollowing = false

/** Reports every note whose file was written, by any program. Returns a function that ends it. */
export function onNoteChanged(listener: (note: ChangedNote) => void): () => void {
  if (!isFollowing) {
    isFollowing = true
    const tell = (note: ChangedNote) => listeners.forEach((one) => one(note))
    // Many programs replace a file instead of writing into it.
    vaultFileEvents.onFileAdded(tell)
    vaultFileEvents.onFileChanged(tell)
    // The main process reports our own writes at once.
    findAppBridge()?.onNoteWritten?.(tell)
    // While the folder was missing, any note may have changed.
    findAppBridge()?.onVaultReturned?.(() => {
      for (const path of openEditorRegistry.openPaths()) tell({ path })
      // Each session shows its own failure.
      openEditorRegistry.flush().catch(() => {})
    })
  }
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
