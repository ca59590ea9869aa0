/** A file that moved with its folder. */
export interface FolderRename {
  groupId: string
  oldRoot: string
  newRoot: string
}

/** What travels sealed beside a blob: all that the service must not read. */
export interface FileMetadataRecord {
  path: string
  createdAt?: number
  modifiedAt?: number
  lifecycleOverride?: 'inbox' | 'active' | 'idle'
  quickCapture?: boolean
  /** Base64. Without it the content is sealed under the key of its path. */
  wrappedDek?: string
  folderRename?: FolderRename
}

export interface ManifestEntry {
  blobId: string
  version: number
  encryptedMetadata: Uint8Array
  ciphertextBytes?: number
  /** It marks a deletion. */
  deleted: boolean
  cursor: number
}

export interface ManifestPage {
  entries: ManifestEntry[]
  cursor: number
  hasMore: boolean
  manifestSnapshotDigest?: string
  capabilities: string[]
  resyncRequired?: true
}

export interface DownloadedBlob {
  blobId: string
  ciphertext: Uint8Array
  version: number
  /** The service replaced a damaged version by this older one. */
  recoveredFromVersion?: number
}

/** What a sync run needs of the client of a cloud vault. */
export interface BlobTransport {
  listManifest(since?: number, signal?: AbortSignal): Promise<ManifestPage>
  downloadBlob(blobId: string, signal?: AbortSignal): Promise<DownloadedBlob>
  /** Version 0 stands for a blob that the service doesn't have yet. */
  uploadBlob(
    blobId: string,
    ciphertext: Uint8Array,
    encryptedMetadata: Uint8Array,
    prevVersion: number,
    signal?: AbortSignal,
    pathFingerprint?: string,
  ): Promise<{ version: number }>
  deleteBlob(blobId: string, prevVersion: number, signal?: AbortSignal): Promise<void>
}
