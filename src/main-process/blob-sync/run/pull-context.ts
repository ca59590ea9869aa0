import { normalizeSyncPath } from '#shared/paths/index.ts'
import {
  TransportError,
  type BlobTransport,
  type FileMetadataRecord,
  type ManifestEntry,
  type SyncRunProgress,
} from '#shared/sync/service/index.ts'
import type { Scope } from '../../database/types.ts'
import { decryptFileMetadata, downloadAndDecryptEntry, type TrackedRow } from '../ground/index.ts'
import type { DownloadSpool } from './download-spool.ts'
import type { RunEligibility } from './eligibility.ts'
import { failureCodeOf, throwIfCanceled } from './failure-code.ts'
import type { PullPlan, RemoteContent } from './types.ts'

export interface PullOptions {
  db: Scope
  vaultKey: Uint8Array
  client: BlobTransport
  vaultId: string
  /** All tracked files of the vault. */
  rows: readonly TrackedRow[]
  /** Hashes of the local files by path. */
  localFiles: ReadonlyMap<string, string>
  readLocalFile(path: string): Promise<Uint8Array>
  eligibility: RunEligibility
  /** Files renamed here whose new name the cloud doesn't know yet, each with the name that it knows. */
  localRenamePaths: ReadonlyMap<string, string | null>
  restoreLocallyPaths: ReadonlySet<string>
  /** Files that were protected here, which the cloud doesn't know yet. */
  protectedPaths: ReadonlySet<string>
  forceFull: boolean
  spool: DownloadSpool
  onProgress?(progress: SyncRunProgress): void
  signal?: AbortSignal
}

/** A live file of the cloud that takes part in the run. */
export interface RemoteFile {
  entry: ManifestEntry
  metadata: FileMetadataRecord
  path: string
}

export interface FetchedFile {
  content: RemoteContent
  version: number
  wrappedDek: Uint8Array | null
}

/** The bytes that sealing adds. */
const ENVELOPE_BYTES = 28

/** Asks for the manifest; whatever goes wrong is a `TransportError` that says what was being read. */
export async function readManifest({ client, signal }: PullOptions, what: string, since?: number) {
  try {
    return await client.listManifest(since, signal)
  } catch (error) {
    throwIfCanceled(signal)
    const message = error instanceof Error && error.message ? error.message : 'unknown'
    const { code, quota, retryable } =
      error instanceof TransportError ? error : { code: 'network' as const, retryable: true }
    throw new TransportError(`${what} fetch failed: ${message}`, code, { quota, retryable })
  }
}

/** Reads the entry's sealed path. Null when the file does not take part, or when its path can't be read. */
export function openEntry(options: PullOptions, plan: PullPlan, entry: ManifestEntry): RemoteFile | null {
  try {
    const metadata = decryptFileMetadata(options.vaultKey, entry.encryptedMetadata)
    const bytes = entry.ciphertextBytes === undefined ? undefined : entry.ciphertextBytes - ENVELOPE_BYTES
    if (options.eligibility.skipsEntry(entry, metadata.path, bytes)) return null
    const path = normalizeSyncPath(metadata.path)
    return { entry, metadata: { ...metadata, path }, path }
  } catch (error) {
    plan.failed.push({ path: `<blob:${entry.blobId}>`, code: failureCodeOf(error) })
    return null
  }
}

/** Downloads each blob at most once. */
export function createFetcher({ vaultKey, client, spool, signal }: PullOptions) {
  const fetched = new Map<string, FetchedFile>()
  return async (file: RemoteFile): Promise<FetchedFile> => {
    const known = fetched.get(file.entry.blobId)
    if (known) return known
    const { content, hash, version, wrappedDek } = await downloadAndDecryptEntry(vaultKey, client, file, signal)
    const result = { content: await spool.put(content, hash), version, wrappedDek: wrappedDek ?? null }
    fetched.set(file.entry.blobId, result)
    return result
  }
}

/** Counts what was handled. The first report says how much there is. */
export function reportProgress(
  phase: SyncRunProgress['phase'],
  total: number,
  onProgress: PullOptions['onProgress'],
): (path: string) => void {
  let current = 0
  onProgress?.({ phase, current, total })
  return (path) => {
    current++
    onProgress?.({ phase, current, total: Math.max(total, current), path })
  }
}
