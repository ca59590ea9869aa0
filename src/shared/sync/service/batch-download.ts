import type { DownloadedBlob } from './blobs.ts'
import type { ServiceRequest } from './request.ts'
import { TransportError, type TransportErrorCode } from './transport-error.ts'

export const BATCH_DOWNLOAD_PROTOCOL = 'batch_download_v1'

const MAGIC = 'YORVBD01'
const MAX_ITEMS = 256
const GROUP_SIZE = 64
const MAX_REQUEST_BYTES = 12 * 1024 * 1024
const MAX_RESPONSE_BYTES = 13 * 1024 * 1024
const MAX_METADATA_BYTES = 4096
const TOLD_CODES = ['auth', 'conflict', 'not_found', 'network', 'remote_object_missing', 'server'] as const

export interface BatchDownloadItem {
  blobId: string
  ciphertextBytes?: number
}

export type BatchDownloadResult =
  | { ok: true; blob: DownloadedBlob }
  | { ok: false; blobId: string; error: TransportError }

const batchDownloadError = (reason: string) =>
  new TransportError(`invalid batch download response: ${reason}`, 'server', { retryable: true })

/** Reads one frame for each item, in their order. A body with any fault is refused as a whole. */
export function parseBatchDownloadResponse(
  body: Uint8Array,
  items: readonly BatchDownloadItem[],
): BatchDownloadResult[] {
  if (body.length > MAX_RESPONSE_BYTES) throw batchDownloadError('response exceeded the bounded protocol limit')
  if (body.length < 12) throw batchDownloadError('response was truncated')
  const view = new DataView(body.buffer, body.byteOffset, body.byteLength)
  const utf8 = new TextDecoder()
  if (utf8.decode(body.subarray(0, 8)) !== MAGIC) throw batchDownloadError('wrong magic')
  if (view.getUint32(8) !== items.length) throw batchDownloadError('item count did not match the request')

  let offset = 12
  const results = items.map(({ blobId }): BatchDownloadResult => {
    if (body.length - offset < 8) throw batchDownloadError('frame header was truncated')
    const metadataBytes = view.getUint32(offset)
    const contentBytes = view.getUint32(offset + 4)
    const start = offset + 8
    const end = start + metadataBytes + contentBytes
    if (metadataBytes === 0 || metadataBytes > MAX_METADATA_BYTES || end > body.length)
      throw batchDownloadError('frame bounds were invalid')
    let metadata: Partial<Record<string, unknown>> | null
    try {
      metadata = JSON.parse(utf8.decode(body.subarray(start, start + metadataBytes)))
    } catch {
      throw batchDownloadError('frame metadata was invalid')
    }
    if (metadata?.['blobId'] !== blobId) throw batchDownloadError('frame identity did not match the request')
    offset = end
    const { status, version, recoveredFromVersion, message, code, retryable } = metadata
    if (status === 'ok') {
      if (!Number.isSafeInteger(version) || (version as number) < 1 || contentBytes === 0)
        throw batchDownloadError('successful frame was invalid')
      const blob: DownloadedBlob = {
        blobId,
        ciphertext: body.slice(start + metadataBytes, end),
        version: version as number,
        ...(recoveredFromVersion !== undefined && { recoveredFromVersion: recoveredFromVersion as number }),
      }
      return { ok: true, blob }
    }
    if (status !== 'error' || contentBytes > 0 || typeof message !== 'string')
      throw batchDownloadError('error frame was invalid')
    const told: TransportErrorCode = TOLD_CODES.find((known) => known === code) ?? 'server'
    return { ok: false, blobId, error: new TransportError(message, told, { retryable: retryable === true }) }
  })
  if (offset !== body.length) throw batchDownloadError('response had trailing bytes')
  return results
}

/** Downloads many blobs with few requests. */
export function createBatchDownload(
  isAdvertised: () => boolean,
  ask: (request: Pick<ServiceRequest, 'body' | 'signal' | 'mostBytes'>) => Promise<Response>,
) {
  async function downloadGroup(items: readonly BatchDownloadItem[], signal?: AbortSignal) {
    const body = { protocol: BATCH_DOWNLOAD_PROTOCOL, items }
    const response = await ask({ body, signal, mostBytes: MAX_RESPONSE_BYTES })
    if (Number(response.headers.get('content-length') ?? 0) > MAX_RESPONSE_BYTES)
      throw batchDownloadError('declared response size exceeded the bounded protocol limit')
    return parseBatchDownloadResponse(new Uint8Array(await response.arrayBuffer()), items)
  }

  return async (items: readonly BatchDownloadItem[], signal?: AbortSignal): Promise<BatchDownloadResult[]> => {
    if (!isAdvertised()) throw new TransportError('batch download is not advertised by the Worker', 'server')
    const bytes = items.reduce((sum, { ciphertextBytes }) => sum + (ciphertextBytes ?? NaN), 0)
    if (items.length === 0 || items.length > MAX_ITEMS || !Number.isSafeInteger(bytes) || bytes > MAX_REQUEST_BYTES)
      throw new TransportError('batch download request exceeded the client limit', 'server')
    const groups: BatchDownloadItem[][] = []
    for (let start = 0; start < items.length; start += GROUP_SIZE) groups.push(items.slice(start, start + GROUP_SIZE))
    return (await Promise.all(groups.map((group) => downloadGroup(group, signal)))).flat()
  }
}
