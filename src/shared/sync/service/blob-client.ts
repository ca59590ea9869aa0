import { fromBase64, toBase64 } from '../base64.ts'
import { BATCH_DOWNLOAD_PROTOCOL, createBatchDownload } from './batch-download.ts'
import type {
  AtomicUploadHandle,
  AtomicUploadItem,
  AtomicUploadPrepareRequest,
  AtomicUploadStatus,
  BlobTransport,
  BlobVersionEntry,
  DownloadedBlob,
  FirstConnectExecutionLease,
  ManifestPage,
  TrashEntry,
} from './blobs.ts'
import { requestSyncService, requireToken, type ServiceAccess, type ServiceRequest } from './request.ts'
import { TransportError } from './transport-error.ts'

export const INITIAL_UPLOAD_PROTOCOL = 'initial_upload_v1'
const INITIAL_MERGE_PROTOCOL = 'initial_merge_v1'

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0
const part = encodeURIComponent

interface BlobAnswer {
  blobId: string
  ciphertextB64: string
  version: number
  recoveredFromVersion?: number
}

interface ManifestAnswer extends Omit<ManifestPage, 'entries' | 'capabilities'> {
  entries: {
    blobId: string
    version: number
    encryptedMetadataB64: string
    ciphertextBytes?: number
    deleted?: boolean
    cursor: number
  }[]
  capabilities?: unknown[]
}

export type SyncServiceClient = ReturnType<typeof createSyncServiceClient>

/** The blobs of one cloud vault, the account's trash, and the first upload of a whole folder. */
export function createSyncServiceClient(access: ServiceAccess, vaultId: string | null | undefined) {
  const capabilities = new Set<unknown>()
  let lease: FirstConnectExecutionLease | null = null

  /** Throws without a session or a vault, so that no other fault hides this one. */
  function vaultUrl(): string {
    requireToken(access)
    if (!vaultId) throw new TransportError('vaultId is required', 'auth')
    return `/api/vaults/${part(vaultId)}`
  }
  const leaseHeaders = (): Record<string, string> => (lease ? { 'x-yorv-first-connect-execution': lease.token } : {})

  async function ask(
    method: string,
    path: string,
    options: Pick<ServiceRequest, 'body' | 'signal' | 'headers' | 'mostBytes'> = {},
  ): Promise<Response> {
    const token = requireToken(access)
    return requestSyncService(access.fetcher, access.baseUrl + path, { ...options, method, token })
  }
  const askJson = async <Answer>(...request: Parameters<typeof ask>) => (await (await ask(...request)).json()) as Answer

  async function listManifest(since?: number, signal?: AbortSignal): Promise<ManifestPage> {
    const query = since && since > 0 ? `?since=${since}` : ''
    const answer = await askJson<ManifestAnswer>('GET', `${vaultUrl()}/manifest${query}`, {
      signal,
      headers: leaseHeaders(),
    })
    const told = (answer.capabilities ?? []).filter((capability) => typeof capability === 'string')
    capabilities.clear()
    for (const capability of told) capabilities.add(capability)
    return {
      entries: answer.entries.map(({ blobId, version, encryptedMetadataB64, ciphertextBytes, deleted, cursor }) => ({
        blobId,
        version,
        encryptedMetadata: fromBase64(encryptedMetadataB64),
        ...(isCount(ciphertextBytes) && { ciphertextBytes }),
        deleted: deleted === true,
        cursor,
      })),
      cursor: answer.cursor,
      hasMore: answer.hasMore ?? false,
      manifestSnapshotDigest: answer.manifestSnapshotDigest,
      capabilities: told,
      ...(answer.resyncRequired === true && { resyncRequired: true }),
    }
  }

  function heldLease(): FirstConnectExecutionLease {
    if (!lease) throw new TransportError('first-connect execution is unavailable', 'conflict')
    return lease
  }
  async function finishFirstConnectExecution(signal?: AbortSignal): Promise<void> {
    const path = `${vaultUrl()}/first-connect-execution`
    heldLease()
    await ask('DELETE', path, { signal, headers: leaseHeaders() })
    lease = null
  }

  const batchUrl = ({ operationId, clientOperationId }: AtomicUploadHandle) =>
    `${vaultUrl()}/initial-upload-batches/${operationId ? part(operationId) : `by-operation/${part(clientOperationId)}`}`

  function readAtomicStatus(
    answer: Partial<Record<string, unknown>> | null,
    { clientOperationId, handleToken }: Pick<AtomicUploadHandle, 'clientOperationId' | 'handleToken'>,
  ): AtomicUploadStatus {
    const { protocol, batchId, state, expiresAt, stagedOrdinals, receipt } = answer ?? {}
    const isOurs = protocol === INITIAL_UPLOAD_PROTOCOL && answer?.['clientOperationId'] === clientOperationId
    if (!isOurs || typeof batchId !== 'string' || !batchId)
      throw new TransportError('invalid atomic initial upload response', 'server')
    if (state === 'prepared') {
      if (!Number.isSafeInteger(expiresAt)) throw new TransportError('invalid atomic initial upload expiry', 'server')
      const handle = {
        protocol: INITIAL_UPLOAD_PROTOCOL,
        clientOperationId,
        handleToken,
        operationId: batchId,
        expiresAt: expiresAt as number,
      } as const
      return { state, handle, stagedOrdinals: Array.isArray(stagedOrdinals) ? stagedOrdinals.filter(isCount) : [] }
    }
    if (state === 'committed' && typeof receipt === 'object' && receipt !== null) {
      const told = receipt as Partial<Record<string, unknown>>
      if ((told['setupMode'] ?? 'upload_only_v1') === 'upload_only_v1') lease = null
      else if (lease) {
        lease = {
          ...lease,
          approvedManifestCursor: told['finalManifestCursor'] as number,
          approvedManifestSnapshotDigest: told['finalManifestSnapshotDigest'] as string,
        }
      }
      return { state, operationId: batchId, receipt }
    }
    if (state === 'aborted' || state === 'expired') return { state, operationId: batchId }
    throw new TransportError('invalid atomic initial upload state', 'server')
  }
  const askAtomic = async (
    method: string,
    handle: AtomicUploadHandle,
    path: string,
    options: { body?: unknown; signal?: AbortSignal },
  ) => {
    const headers = { 'x-yorv-setup-batch': handle.handleToken }
    return readAtomicStatus(await askJson(method, batchUrl(handle) + path, { ...options, headers }), handle)
  }
  const toBlob = ({ blobId, ciphertextB64, version, recoveredFromVersion }: BlobAnswer): DownloadedBlob => ({
    blobId,
    ciphertext: fromBase64(ciphertextB64),
    version,
    ...(recoveredFromVersion !== undefined && { recoveredFromVersion }),
  })

  const transport: BlobTransport = {
    listManifest,
    downloadBlob: async (blobId, signal) =>
      toBlob(await askJson<BlobAnswer>('GET', `/api/blobs/${part(blobId)}`, { signal, headers: leaseHeaders() })),
    downloadVersion: async (blobId, version, signal) =>
      toBlob(await askJson<BlobAnswer>('GET', `/api/blobs/${part(blobId)}/versions/${version}`, { signal })),
    async uploadBlob(blobId, ciphertext, encryptedMetadata, prevVersion, signal, pathFingerprint) {
      vaultUrl()
      const body = {
        ciphertextB64: toBase64(ciphertext),
        encryptedMetadataB64: toBase64(encryptedMetadata),
        prevVersion,
        vaultId,
        pathFingerprint,
      }
      const { version } = await askJson<{ version: number }>('PUT', `/api/blobs/${part(blobId)}`, {
        body,
        signal,
        headers: leaseHeaders(),
      })
      return { version }
    },
    async deleteBlob(blobId, prevVersion, signal) {
      const path = `/api/blobs/${part(blobId)}?prevVersion=${prevVersion}`
      await ask('DELETE', path, { signal, headers: leaseHeaders() })
    },
    async hardDeleteFromTrash(blobId, signal) {
      await ask('DELETE', `/api/trash/${part(blobId)}`, { signal })
    },
  }

  return {
    ...transport,
    get supportsAtomicInitialUpload() {
      return capabilities.has(INITIAL_UPLOAD_PROTOCOL)
    },
    get supportsAtomicInitialMerge() {
      return capabilities.has(INITIAL_MERGE_PROTOCOL)
    },
    get supportsBatchDownload() {
      return capabilities.has(BATCH_DOWNLOAD_PROTOCOL)
    },

    downloadBlobs: createBatchDownload(
      () => Boolean(vaultUrl()) && capabilities.has(BATCH_DOWNLOAD_PROTOCOL),
      (request) => ask('POST', `${vaultUrl()}/blobs/batch-download`, { ...request, headers: leaseHeaders() }),
    ),

    /** Keeps other devices from writing to the vault while a first connection runs. */
    async beginFirstConnectExecution(
      expectedManifestCursor: number,
      snapshotDigest: string | undefined,
      remoteDigest: string | undefined,
      signal?: AbortSignal,
      executionToken?: string,
    ): Promise<FirstConnectExecutionLease> {
      const path = `${vaultUrl()}/first-connect-execution`
      if (lease) {
        const isSame =
          executionToken === lease.token &&
          expectedManifestCursor === lease.approvedManifestCursor &&
          (snapshotDigest === undefined || snapshotDigest === lease.approvedManifestSnapshotDigest)
        if (!isSame) throw new TransportError('first-connect execution already active', 'conflict')
      }
      const digest = snapshotDigest ?? (await listManifest(undefined, signal)).manifestSnapshotDigest
      if (!digest) throw new TransportError('manifest snapshot evidence is unavailable', 'conflict')
      const body = {
        expectedManifestCursor,
        expectedManifestSnapshotDigest: digest,
        ...(remoteDigest && { remoteDigest }),
        executionToken,
      }
      lease = await askJson<FirstConnectExecutionLease>('POST', path, { body, signal })
      if (executionToken && lease.token !== executionToken) {
        await finishFirstConnectExecution(signal).catch(() => {})
        lease = null
        throw new TransportError('first-connect execution identity changed', 'conflict')
      }
      return { ...lease }
    },
    async renewFirstConnectExecution(signal?: AbortSignal): Promise<FirstConnectExecutionLease> {
      const path = `${vaultUrl()}/first-connect-execution`
      heldLease()
      const answer = await askJson<Partial<FirstConnectExecutionLease>>('PUT', path, {
        signal,
        headers: leaseHeaders(),
      })
      lease = { ...heldLease(), ...answer }
      return { ...lease }
    },
    finishFirstConnectExecution,

    async prepareAtomicInitialUpload(body: AtomicUploadPrepareRequest, signal?: AbortSignal) {
      const path = `${vaultUrl()}/initial-upload-batches`
      return readAtomicStatus(await askJson('POST', path, { body, signal, headers: leaseHeaders() }), body)
    },
    getAtomicInitialUploadStatus: (handle: AtomicUploadHandle, signal?: AbortSignal) =>
      askAtomic('GET', handle, '', { signal }),
    stageAtomicInitialUploadItem(
      handle: AtomicUploadHandle,
      { blobId, ciphertext, encryptedMetadata, ...item }: AtomicUploadItem,
      signal?: AbortSignal,
    ) {
      const body = {
        ordinal: item.ordinal,
        ciphertextB64: toBase64(ciphertext),
        encryptedMetadataB64: toBase64(encryptedMetadata),
        pathFingerprint: item.pathFingerprint,
        ciphertextDigest: item.ciphertextDigest,
        metadataDigest: item.metadataDigest,
        sourceCommitment: item.sourceCommitment,
        sourceBytes: item.sourceBytes,
      }
      return askAtomic('PUT', handle, `/blobs/${part(blobId)}`, { body, signal })
    },
    commitAtomicInitialUpload: (handle: AtomicUploadHandle, signal?: AbortSignal) =>
      askAtomic('POST', handle, '/commit', { signal }),
    abortAtomicInitialUpload: (handle: AtomicUploadHandle, signal?: AbortSignal) =>
      askAtomic('DELETE', handle, '', { signal }),

    async listTrash(): Promise<TrashEntry[]> {
      const { entries } = await askJson<{
        entries: { blobId: string; encryptedMetadataB64: string; sizeBytes: number; deletedAt: number }[]
      }>('GET', '/api/trash')
      return entries.map(({ blobId, encryptedMetadataB64, sizeBytes, deletedAt }) => ({
        blobId,
        encryptedMetadata: fromBase64(encryptedMetadataB64),
        sizeBytes,
        deletedAt,
      }))
    },
    async restoreFromTrash(blobId: string): Promise<void> {
      await ask('POST', `/api/trash/${part(blobId)}/restore`)
    },
    emptyTrash: () => askJson<{ purged: number; freedBytes: number }>('DELETE', '/api/trash'),

    async listVersions(blobId: string): Promise<BlobVersionEntry[]> {
      const { entries } = await askJson<{
        entries: { version: number; encryptedMetadataB64: string; sizeBytes: number; createdAt: number }[]
      }>('GET', `/api/blobs/${part(blobId)}/versions`)
      return entries.map(({ version, encryptedMetadataB64, sizeBytes, createdAt }) => ({
        blobId,
        version,
        encryptedMetadata: fromBase64(encryptedMetadataB64),
        sizeBytes,
        createdAt,
      }))
    },
  }
}
