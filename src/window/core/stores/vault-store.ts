import { create } from 'zustand'
import type { FileIndex } from '#core/services/file-index.ts'

interface VaultState {
  /** "none" when no folder was ever chosen. */
  status: 'starting' | 'none' | 'loading' | 'ready' | 'failed'
  path: string | null
  index: FileIndex | null
  /** Grows with each change of the index, which itself stays the same object. */
  version: number
}

export const useVault = create<VaultState>(() => ({ status: 'starting', path: null, index: null, version: 0 }))
