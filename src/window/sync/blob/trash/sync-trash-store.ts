import { create } from 'zustand'
import type { FileMetadataRecord } from '#shared/sync/service/index.ts'

export interface SyncTrashItem {
  blobId: string
  path: string
  metadata: FileMetadataRecord
  sizeBytes: number
  deletedAt: number
}

interface UndecryptableItem {
  blobId: string
  reason: string
}

export interface SyncTrashState {
  status: 'idle' | 'loading' | 'loaded' | 'error'
  items: SyncTrashItem[]
  /** Items whose names can't be decrypted with this vault key. */
  undecryptable: UndecryptableItem[]
  errorMessage: string | null
  /** The item that is restored or deleted, or "__all__". */
  busyId: string | null
}

/** The notes that sync has deleted and the service still keeps. */
export const syncTrashStore = create<SyncTrashState>(() => ({
  status: 'idle',
  items: [],
  undecryptable: [],
  errorMessage: null,
  busyId: null,
}))
