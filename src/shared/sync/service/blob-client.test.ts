import { expect, test } from 'vitest'
import { parseBatchDownloadResponse } from './batch-download.ts'
import { createSyncServiceClient } from './blob-client.ts'

const bytes = (...parts: (string | number)[]) =>
  Uint8Array.from(
    parts.flatMap((part) =>
      typeof part === 'string'
        ? [...new TextEncoder().encode(part)]
        : [part >>> 24, (part >>> 16) & 255, (part >>> 8) & 255, part & 255],
    ),
  )
const frame = (metadata: object | string, body: string) => {
  const text = typeof metadata === 'string' ? metadata : JSON.stringify(metadata)
  return [text.length, body.length, text, body]
}
const OK = { blobId: 'a', status: 'ok', version: 3 }
const FAILED = { blobId: 'b', status: 'error', message: 'gone', code: 'quota_exceeded', retryable: true }
const ITEMS = [{ blobId: 'a' }, { blobId: 'b' }]

test('a batch of blobs comes back one by one', () => {
  const body = bytes('YORVBD01', 2, ...frame(OK, 'text'), ...frame(FAILED, ''))
  expect(parseBatchDownloadResponse(body, ITEMS)).toMatchObject([
    { ok: true, blob: { blobId: 'a', version: 3, ciphertext: bytes('text') } },
    { ok: false, blobId: 'b', error: { message: 'gone', code: 'server', retryable: true } },
  ])
})

const one = (...parts: (string | number)[]) => bytes('YORVBD01', 1, ...parts)

test.each([
  ['response was truncated', bytes('YORVBD01')],
  ['wrong magic', bytes('YORVBD02', 1)],
  ['item count did not match the request', bytes('YORVBD01', 0)],
  ['frame header was truncated', one(1)],
  ['frame bounds were invalid', one(4097, 0, 'x'.repeat(4097))],
  ['frame bounds were invalid', one(2, 1, '{}')],
  ['frame metadata was invalid', one(...frame('{a', ''))],
  ['frame identity did not match the request', one(...frame({ ...OK, blobId: 'b' }, 'x'))],
  ['successful frame was invalid', one(...frame(OK, ''))],
  ['successful frame was invalid', one(...frame({ ...OK, version: 0 }, 'x'))],
  ['error frame was invalid', one(...frame({ ...FAILED, blobId: 'a' }, 'x'))],
  ['response had trailing bytes', one(...frame(OK, 'x'), 'x')],
])('a damaged batch is refused as a whole: %s', (reason, body) => {
  expect(() => parseBatchDownloadResponse(body, [{ blobId: 'a' }])).toThrow(
    `invalid batch download response: ${reason}`,
  )
})

function createClient(answer: (request: { method: string; path: string; body: unknown }) => unknown) {
  const requests: string[] = []
  const client = createSyncServiceClient(
    {
      baseUrl: 'https://sync',
      getSessionToken: () => 'token',
      async fetcher(url, { method = '', headers, body }) {
        const path = url.slice('https://sync/api/'.length)
        const lease = (headers as Record<string, string>)['x-yorv-first-connect-execution']
        requests.push([method, path, ...(lease ? [lease] : [])].join(' '))
        return Response.json(answer({ method, path, body: body ? JSON.parse(body as string) : null }))
      },
    },
    'my vault',
  )
  return { client, requests }
}

test('a manifest is read as far as it is valid, and tells what the service can do', async () => {
  const entry = { blobId: 'a', version: 1, encryptedMetadataB64: 'AQ==', cursor: 5 }
  let capabilities: unknown[] | undefined = ['initial_upload_v1', 'batch_download_v1', 7]
  const { client, requests } = createClient(() => ({
    entries: [
      { ...entry, ciphertextBytes: 1.5 },
      { ...entry, ciphertextBytes: 9, deleted: true },
    ],
    cursor: 5,
    capabilities,
  }))
  const page = await client.listManifest(0)
  expect(page.entries.map(({ ciphertextBytes, deleted }) => [ciphertextBytes, deleted])).toEqual([
    [undefined, false],
    [9, true],
  ])
  expect(page).toMatchObject({ hasMore: false, capabilities: ['initial_upload_v1', 'batch_download_v1'] })
  expect([client.supportsAtomicInitialUpload, client.supportsAtomicInitialMerge, client.supportsBatchDownload]).toEqual(
    [true, false, true],
  )
  capabilities = undefined
  await client.listManifest(42)
  expect(client.supportsBatchDownload).toBe(false)
  expect(requests).toEqual(['GET vaults/my%20vault/manifest', 'GET vaults/my%20vault/manifest?since=42'])
})

test('the lease of a first connection goes with every request until it ends', async () => {
  const lease = { token: 'lease', approvedManifestCursor: 7, approvedManifestSnapshotDigest: 'digest' }
  const { client, requests } = createClient(({ path }) =>
    path.endsWith('first-connect-execution') ? lease : { version: 1 },
  )
  const begin = (token?: string) => client.beginFirstConnectExecution(7, 'digest', '', undefined, token)
  await begin('lease')
  await begin('lease')
  await expect(begin()).rejects.toThrow('first-connect execution already active')
  await client.uploadBlob('a', bytes('a'), bytes('b'), 0)
  await client.finishFirstConnectExecution()
  await client.uploadBlob('a', bytes('a'), bytes('b'), 1)
  await expect(client.renewFirstConnectExecution()).rejects.toThrow('first-connect execution is unavailable')
  const path = 'vaults/my%20vault/first-connect-execution'
  expect(requests).toEqual([`POST ${path}`, `POST ${path}`, 'PUT blobs/a lease', `DELETE ${path} lease`, 'PUT blobs/a'])
})

test('a lease of somebody else is given back', async () => {
  const { client, requests } = createClient(() => ({ token: 'other' }))
  await expect(client.beginFirstConnectExecution(7, 'digest', '', undefined, 'mine')).rejects.toThrow(
    'first-connect execution identity changed',
  )
  expect(requests.at(-1)).toMatch(/^DELETE .* other$/)
})

test('without a session, this is the first that is said', async () => {
  const access = { baseUrl: 'https://sync', getSessionToken: () => null, fetcher: () => Promise.reject(new Error()) }
  const client = createSyncServiceClient(access, null)
  for (const ask of [client.listManifest, client.finishFirstConnectExecution, () => client.downloadBlobs([])])
    await expect(ask()).rejects.toThrow('not authenticated')
})
