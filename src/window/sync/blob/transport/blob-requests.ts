import { fromBase64, toBase64 } from '#shared/sync/base64.ts'
import { type BlobTransport, type ManifestPage, TransportError } from '#shared/sync/service/index.ts'
import type { Frame } from './messages.ts'

type Request = <Answer>(message: Frame, signal?: AbortSignal) => Promise<Answer & Frame>

interface ManifestFrame extends Pick<ManifestPage, 'cursor' | 'resyncRequired'> {
  entries: {
    blobId: string
    version: number
    encryptedMetadataB64: string
    ciphertextBytes?: unknown
    deleted: boolean
    cursor: number
  }[]
  hasMore?: boolean
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

async function needsHttp(): Promise<never> {
  throw new TransportError('version history requires HTTP transport', 'server')
}

/** The requests of the service's HTTP client that the live connection takes as well. */
export const blobRequests = (request: Request) => ({
  async uploadBlob(
    ...[blobId, ciphertext, encryptedMetadata, prevVersion, signal, pathFingerprint]: Parameters<
      BlobTransport['uploadBlob']
    >
  ): Promise<{ version: number }> {
    const message = {
      type: 'upload',
      blobId,
      prevVersion,
      ciphertextB64: toBase64(ciphertext),
      encryptedMetadataB64: toBase64(encryptedMetadata),
      pathFingerprint,
    }
    const { version } = await request<{ version: number }>(message, signal)
    return { version }
  },

  async downloadBlob(id: string, signal?: AbortSignal) {
    const { blobId, ciphertextB64, version, recoveredFromVersion } = await request<{
      blobId: string
      ciphertextB64: string
      version: number
      recoveredFromVersion?: number
    }>({ type: 'download', blobId: id }, signal)
    return {
      blobId,
      ciphertext: fromBase64(ciphertextB64),
      version,
      ...(recoveredFromVersion !== undefined && { recoveredFromVersion }),
    }
  },

  async deleteBlob(blobId: string, prevVersion: number, signal?: AbortSignal): Promise<void> {
    await request({ type: 'delete', blobId, prevVersion }, signal)
  },

  async listManifest(since?: number, signal?: AbortSignal) {
    const message = { type: 'manifest', since: since || undefined }
    const { entries, cursor, hasMore = false, resyncRequired } = await request<ManifestFrame>(message, signal)
    return {
      entries: entries.map(({ encryptedMetadataB64, ciphertextBytes, ...entry }) => ({
        ...entry,
        encryptedMetadata: fromBase64(encryptedMetadataB64),
        ...(isCount(ciphertextBytes) && { ciphertextBytes }),
      })),
      cursor,
      hasMore,
      ...(resyncRequired === true && { resyncRequired }),
    }
  },

  listVersions: needsHttp,
  downloadVersion: needsHttp,
})
