import { randomBytes, randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { newSyncAccount } from '#tests/sync-credentials.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import {
  canonicalRequestText,
  ENGINE_LIMITS,
  type IntegrityIssue,
  type MutationRequest,
  parseChangesPage,
  parseReceipt,
  parseReservation,
  type RequestOptions,
  VaultCatalogue,
  VaultRemote,
} from './index.ts'

const folder = tempFolder()
let service: SyncService

beforeAll(async () => {
  service = await startSyncService(folder)
})
afterAll(() => service.stop())

async function newVault(more: Partial<RequestOptions> = {}) {
  const { account, requestOptions } = await newSyncAccount(service)
  const options = { ...requestOptions, ...more }
  const catalogue = new VaultCatalogue(account, options)
  const creation = await catalogue.create({ operationId: randomUUID(), name: 'Notes' })
  const scope = { vaultId: creation.vaultId, epoch: 1 }
  return { account, catalogue, creation, scope, remote: new VaultRemote({ ...account, scope }, ENGINE_LIMITS, options) }
}

function putOf(scope: MutationRequest['scope'], ciphertext: Uint8Array): MutationRequest {
  return {
    protocol: 'yorv-sync-foundation/1',
    scope,
    operationId: randomUUID(),
    itemId: randomUUID(),
    itemType: 'file',
    expectedRevision: 0,
    mutation: {
      kind: 'put',
      object: {
        kind: 'candidate',
        id: randomUUID(),
        ciphertextSha256: sha256Hex(ciphertext),
        ciphertextBytes: ciphertext.length,
      },
      metadataCiphertext: 'AAA=',
      pathClaim: { leaf: sha256Hex(ciphertext), ancestors: [] },
    },
  }
}

test('a version is announced, uploaded and published, and then read back by all pages', async () => {
  const { remote, scope, catalogue, creation } = await newVault()
  expect(await catalogue.create({ operationId: creation.operationId, name: creation.name })).toEqual(creation)
  const ciphertext = new Uint8Array(randomBytes(5000))
  const request = putOf(scope, ciphertext)
  const requestDigest = sha256Hex(canonicalRequestText(request, ENGINE_LIMITS))
  const { operationId, itemId } = request

  expect(await remote.receipt(scope, operationId, requestDigest)).toBeNull()
  expect(parseReservation(await remote.reserve(request), request)).toMatchObject({ state: 'reserved' })
  await expect(remote.upload(request, ciphertext.subarray(1))).rejects.toThrow('ciphertext_mismatch')
  await remote.upload(request, ciphertext)
  expect(parseReservation(await remote.reserve(request), request)).toMatchObject({ state: 'uploaded' })
  const receipt = parseReceipt(await remote.publish(request), { ...request, requestDigest })
  expect(receipt).toMatchObject({ outcome: 'accepted', revision: 1 })
  expect(await remote.receipt(scope, operationId, requestDigest)).toEqual(receipt)

  const page = await remote.changes(scope, 0, 100)
  const { changes } = parseChangesPage(page, { scope, afterCursor: 0, limit: 100 }, ENGINE_LIMITS)
  expect(changes).toMatchObject([{ itemId, revision: 1 }])
  expect(await remote.endpoint()).toMatchObject({ headRevision: 1, enabled: true })
  expect((await remote.checkpoint(1, '', 50)).items).toEqual([{ head: changes[0], lastPut: null }])
  expect((await catalogue.list()).vaults).toMatchObject([{ fileCount: 1, sizeBytes: 5000 }])

  const object = { itemId, revision: 1, ciphertextBytes: 5000, ciphertextSha256: sha256Hex(ciphertext) }
  expect(await remote.download(object)).toEqual(ciphertext)
  await expect(remote.download({ ...object, ciphertextSha256: sha256Hex('') })).rejects.toThrow('ciphertext_mismatch')
  await expect(remote.download({ ...object, ciphertextBytes: 4999 })).rejects.toThrow('invalid_or_unavailable_response')

  service.loseObject(scope.vaultId, 1)
  const [issue] = (await remote.integrity(0, 20)).issues
  expect(issue).toMatchObject({ itemId, reason: 'missing' })
  await remote.restore(issue as IntegrityIssue, ciphertext)
  expect((await remote.integrity(0, 20)).issues).toEqual([])
})

test('a refusal carries the code and the delay of the service; a redirect is never followed', async () => {
  const { remote } = await newVault()
  const refuse = (code: string, retryAfter?: number | string) =>
    service.play({ endpoint: 'describeVault', fault: { kind: 'refuse', status: 503, code, retryAfter } })
  refuse('slow_down', 120)
  await expect(remote.endpoint()).rejects.toMatchObject({ code: 'slow_down', status: 503, retryAfterMs: 120_000 })
  refuse('slow_down', 100_000)
  await expect(remote.endpoint()).rejects.toMatchObject({ retryAfterMs: 86_400_000 })
  refuse('Slow', 'Wed, 21 Oct 2026 07:28:00 GMT')
  await expect(remote.endpoint()).rejects.toMatchObject({ code: 'request_failed', retryAfterMs: null })
  service.play({ endpoint: 'describeVault', fault: { kind: 'redirect', to: `${service.origin}/elsewhere` } })
  await expect(remote.endpoint()).rejects.toMatchObject({ code: 'invalid_or_unavailable_response', status: 0 })
  service.play({ endpoint: 'describeVault', fault: { kind: 'cut-answer' } })
  await expect(remote.endpoint()).rejects.toMatchObject({ code: 'invalid_or_unavailable_response' })
})

test('no answer is used after a sign-out, a cancellation or the timeout', async () => {
  const delayed = () => service.play({ endpoint: 'describeVault', fault: { kind: 'delay', milliseconds: 20_000 } })
  const abort = new AbortController()
  const aborted = await newVault({ signal: abort.signal })
  delayed()
  const running = aborted.remote.endpoint()
  abort.abort()
  await expect(running).rejects.toMatchObject({ code: 'request_aborted' })
  await expect(aborted.remote.endpoint()).rejects.toMatchObject({ code: 'request_aborted' })
  service.stopFaults()

  const { account, scope } = aborted
  const credentials = [{ ...account, token: 'a'.repeat(64) }, null]
  const answer = () => Promise.resolve(new Response('null', { headers: { 'content-type': 'application/json' } }))
  const signedOut = new VaultRemote({ ...account, scope }, ENGINE_LIMITS, {
    fetch: answer,
    credential: () => credentials.shift()!,
  })
  await expect(signedOut.endpoint()).rejects.toMatchObject({ code: 'credentials_changed' })

  const slow = new VaultRemote({ ...account, scope }, ENGINE_LIMITS, {
    fetch: answer,
    credential: () => new Promise(() => {}),
    timeoutMs: 10,
  })
  await expect(slow.endpoint()).rejects.toMatchObject({ code: 'request_timeout' })
})

test('a content has more time the larger it is', async () => {
  const account = { accountId: 'ada', serverOrigin: 'https://sync.example.com' }
  const scope = { vaultId: randomUUID(), epoch: 1 }
  const content = new Uint8Array(400_000)
  const remote = new VaultRemote({ ...account, scope }, ENGINE_LIMITS, {
    async fetch() {
      await new Promise((resolve) => void setTimeout(resolve, 100))
      return new Response(content, { headers: { 'content-type': 'application/octet-stream' } })
    },
    credential: () => ({ ...account, token: 'a'.repeat(64) }),
    timeoutMs: 1,
  })
  const object = { itemId: randomUUID(), revision: 1, ciphertextBytes: 400_000, ciphertextSha256: sha256Hex(content) }
  expect(await remote.download(object)).toHaveLength(400_000)
})

test.each([
  ['another type', '{}', { 'content-type': 'text/html' }, 200, 'invalid_response'],
  ['a type with parameters', 'null', { 'content-type': 'Application/JSON; charset=utf-8' }, 200, null],
  [
    'invalid UTF-8',
    new Uint8Array([0x22, 0xff, 0x22]),
    { 'content-type': 'application/json' },
    200,
    'invalid_response',
  ],
  [
    'a wrong length',
    'null',
    { 'content-type': 'application/json', 'content-length': '5' },
    200,
    'invalid_or_unavailable_response',
  ],
  [
    'the length of its compressed form',
    'null',
    { 'content-type': 'application/json', 'content-length': '24', 'content-encoding': 'gzip' },
    200,
    null,
  ],
  [
    'too much',
    `"${'a'.repeat(65_536)}"`,
    { 'content-type': 'application/json' },
    200,
    'invalid_or_unavailable_response',
  ],
  ['a long error', 'a'.repeat(16_385), {}, 500, 'invalid_or_unavailable_response'],
] as const)('an answer with %s', async (_name, body, headers, status, code) => {
  const account = { accountId: 'ada', serverOrigin: 'https://sync.example.com' }
  const scope = { vaultId: randomUUID(), epoch: 1 }
  const remote = new VaultRemote({ ...account, scope }, ENGINE_LIMITS, {
    fetch: () => Promise.resolve(new Response(body, { headers, status })),
    credential: () => ({ ...account, token: 'a'.repeat(64) }),
  })
  const answer = remote.receipt(scope, randomUUID(), 'a'.repeat(64))
  if (code) await expect(answer).rejects.toMatchObject({ code })
  else expect(await answer).toBeNull()
})

test.each(['http://sync.example.com', 'https://sync.example.com/', 'https://sync.example.com/v1', 'nowhere'])(
  '%s is no address of a service',
  (serverOrigin) => {
    const options = { fetch, credential: () => null }
    expect(() => new VaultCatalogue({ accountId: 'ada', serverOrigin }, options)).toThrow('invalid_binding')
  },
)
