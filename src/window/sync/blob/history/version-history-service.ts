import { fromBase64 } from '#shared/sync/base64.ts'
import { decodeSyncText } from '#shared/sync/file-metadata.ts'
import type { FileMetadataRecord, SyncServiceClient } from '#shared/sync/service/index.ts'
import { decryptFileMetadata, syncCrypto } from '../../crypto/index.ts'
import { ENCRYPTED_PATH, type VersionHistoryItem } from './version-history-store.ts'

type VersionsClient = Pick<SyncServiceClient, 'listVersions' | 'downloadVersion'>

function openMetadata(vaultKey: Uint8Array, sealed: Uint8Array): FileMetadataRecord | null {
  try {
    return decryptFileMetadata(vaultKey, sealed)
  } catch {
    return null
  }
}

/** The newest first, as the service lists them. */
export async function loadVersions(
  client: VersionsClient,
  vaultKey: Uint8Array,
  blobId: string,
): Promise<VersionHistoryItem[]> {
  const entries = await client.listVersions(blobId)
  return entries.map(({ encryptedMetadata, ...entry }) => {
    const metadata = openMetadata(vaultKey, encryptedMetadata)
    return { ...entry, path: metadata?.path ?? ENCRYPTED_PATH, metadata }
  })
}

/** The revision's text. Fails for anything else: as text, its bytes would be damaged. */
export async function loadVersionContent(
  client: VersionsClient,
  vaultKey: Uint8Array,
  { blobId, version, metadata }: VersionHistoryItem,
): Promise<string> {
  if (!metadata) throw new Error('failed to load version')
  const { ciphertext } = await client.downloadVersion(blobId, version)
  const key = metadata.wrappedDek
    ? syncCrypto.unwrapDataKey(vaultKey, fromBase64(metadata.wrappedDek))
    : syncCrypto.deriveLegacyFileKey(vaultKey, metadata.path)
  const text = decodeSyncText(syncCrypto.openEnvelope(key, ciphertext))
  if (text === null) throw new Error('This revision is not UTF-8 text, so Yorv can neither show nor restore it.')
  return text
}
