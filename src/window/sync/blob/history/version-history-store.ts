import { create } from 'zustand'
import type { FileMetadataRecord } from '#shared/sync/service/index.ts'

/** A revision that the service keeps. */
export interface VersionHistoryItem {
  blobId: string
  version: number
  /** "(encrypted)" when it can't be read with this vault key. */
  path: string
  sizeBytes: number
  createdAt: number
  /** Opens the content; null when it can't be read itself. */
  metadata: FileMetadataRecord | null
}

export interface VersionHistoryState {
  status: 'idle' | 'loading' | 'loaded' | 'error'
  items: VersionHistoryItem[]
  errorMessage: string | null
  /** The version that is opened or restored. */
  busyVersion: number | null
  /** The file whose revisions are listed. */
  currentBlobId: string | null
}

export const ENCRYPTED_PATH = '(encrypted)'

export const NO_HISTORY: VersionHistoryState = {
  status: 'idle',
  items: [],
  errorMessage: null,
  busyVersion: null,
  currentBlobId: null,
}

/** The shown revisions, either of a note or of the look-up in the settings. Only one of them is open at a time. */
export const versionHistoryStore = create<VersionHistoryState>(() => NO_HISTORY)
