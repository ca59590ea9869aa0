import { randomBytes, randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { tempFolder } from '../temp-folder.ts'
import { plainClient, random, sha256 } from './plain-client.ts'
import { startSyncService, type SyncService } from './service.ts'

let service: SyncService
const { send, newAccount } = plainClient(() => service)

beforeAll(async () => {
  service = await startSyncService(tempFolder())
})
afterAll(() => service.stop())

async function newDevice() {
  const { token } = await newAccount()
  const call = (method: string, path: string, body?: object, headers: Record<string, string> = {}) =>
    send(
      method,
      `/api/${path}`,
      { authorization: `Bearer ${token}`, ...(body && { 'content-type': 'application/json' }), ...headers },
      body && JSON.stringify(body),
    )
  const vault: string = (await call('POST', 'vaults', { name: 'Notes' })).body.id
  const upload = (id: string, prevVersion: number, content = randomBytes(50), headers = {}) =>
    call(
      'PUT',
      `blobs/${id}`,
      { ciphertextB64: content.toString('base64'), encryptedMetadataB64: random(40), prevVersion, vaultId: vault },
      headers,
    )
  const manifest = async (since?: number) =>
    (await call('GET', `vaults/${vault}/manifest${since === undefined ? '' : `?since=${since}`}`)).body
  return { token, vault, call, upload, manifest }
}

test('blobs: only the next version is taken, a deleted one stays as a tombstone and comes back from the trash', async () => {
  const [device, stranger] = [await newDevice(), await newDevice()]
  const [id, content] = [randomUUID(), randomBytes(50)]
  expect((await device.upload(id, 1)).body.error.code).toBe('conflict')
  expect((await device.upload(id, 0, content)).body).toEqual({ version: 1 })
  expect((await device.upload(id, 0)).status).toBe(409)
  await device.upload(id, 1)
  expect((await stranger.call('GET', `blobs/${id}`)).status).toBe(404)
  expect((await device.call('DELETE', `blobs/${id}?prevVersion=1`)).status).toBe(409)
  expect((await device.call('DELETE', `blobs/${id}?prevVersion=2`)).status).toBe(200)
  expect((await device.upload(id, 3)).status).toBe(409)
  expect((await device.manifest()).entries).toMatchObject([{ blobId: id, version: 3, deleted: true, cursor: 3 }])
  const old = await device.call('GET', `blobs/${id}/versions/1`)
  expect(old.body.ciphertextB64).toBe(content.toString('base64'))
  expect((await device.call('GET', 'trash')).body.entries).toHaveLength(1)
  await device.call('POST', `trash/${id}/restore`)
  expect((await device.call('GET', `blobs/${id}`)).body.version).toBe(4)
})

test('the manifest comes whole, or by pages of changes', async () => {
  const device = await newDevice()
  for (let count = 0; count < 25; count++) await device.upload(randomUUID(), 0)
  const whole = await device.manifest()
  expect(whole).toMatchObject({ cursor: 25, hasMore: false })
  expect(whole.entries).toHaveLength(25)
  const page = await device.manifest(2)
  expect(page).toMatchObject({ cursor: 22, hasMore: true })
  expect(await device.manifest(page.cursor)).toMatchObject({ cursor: 25, hasMore: false })
  expect(await device.manifest(26)).toMatchObject({ resyncRequired: true, entries: [] })
})

test('a first upload counts whole or not at all, and keeps other writers away', async () => {
  const device = await newDevice()
  const { vault, call } = device
  const { cursor, manifestSnapshotDigest } = await device.manifest()
  const executionToken = random(16)
  const lease = { expectedManifestCursor: cursor, expectedManifestSnapshotDigest: manifestSnapshotDigest }
  const address = `vaults/${vault}/first-connect-execution`
  const begun = await call('POST', address, { ...lease, executionToken })
  expect(begun.body.token).toBe(executionToken)
  expect((await call('POST', address, { ...lease, executionToken })).body).toEqual(begun.body)
  expect((await call('POST', address, lease)).status).toBe(409)
  expect((await device.upload(randomUUID(), 0)).status).toBe(409)

  const items = [0, 1].map((ordinal) => ({ ordinal, blobId: randomUUID(), content: randomBytes(60) }))
  const described = items.map(({ ordinal, blobId, content }) => ({
    ordinal,
    blobId,
    pathFingerprint: sha256(`path ${ordinal}`),
    sourceCommitment: sha256(`source ${ordinal}`),
    sourceBytes: 32,
    expectedCiphertextBytes: content.length,
  }))
  const [clientOperationId, handleToken] = [randomUUID(), random(32)]
  const request = {
    protocol: 'initial_upload_v1',
    setupMode: 'upload_only_v1',
    clientOperationId,
    handleToken,
    expectedManifestCursor: cursor,
    manifestSnapshotDigest,
    remoteDigest: sha256(''),
    itemManifestDigest: sha256(JSON.stringify(described)),
    expectedItemCount: 2,
    expectedBytes: 120,
  }
  const prepared = await call('POST', `vaults/${vault}/initial-upload-batches`, request, {
    'x-yorv-first-connect-execution': executionToken,
  })
  const batch = `vaults/${vault}/initial-upload-batches/${prepared.body.batchId}`
  const handle = { 'x-yorv-setup-batch': handleToken }
  const stage = (at: number) => {
    const { expectedCiphertextBytes: _bytes, blobId, ...item } = described[at]!
    const metadata = randomBytes(40)
    const body = {
      ...item,
      ciphertextB64: items[at]!.content.toString('base64'),
      encryptedMetadataB64: metadata.toString('base64'),
      ciphertextDigest: sha256(items[at]!.content),
      metadataDigest: sha256(metadata),
    }
    return call('PUT', `${batch}/blobs/${blobId}`, body, handle)
  }
  await stage(0)
  expect((await call('POST', `${batch}/commit`, undefined, handle)).status).toBe(409)
  expect((await device.manifest()).entries).toEqual([])
  await stage(1)
  expect((await call('POST', `${batch}/commit`)).status).toBe(404)
  const committed = await call('POST', `${batch}/commit`, undefined, handle)
  expect(committed.body).toMatchObject({ state: 'committed', receipt: { finalManifestCursor: 2, totalBytes: 120 } })
  const found = await call('GET', `${batch.replace(/[^/]+$/, '')}by-operation/${clientOperationId}`, undefined, handle)
  expect(found.body).toEqual(committed.body)
  expect((await device.upload(randomUUID(), 0)).status).toBe(200)
})

test('settings: the newer one stays; the other devices hear of each change', async () => {
  const device = await newDevice()
  const address = `${service.origin.replace('http', 'ws')}/api/sync?token=${device.token}&vault=${device.vault}`
  const socket = new WebSocket(address, { rejectUnauthorized: false })
  await new Promise((resolve) => socket.once('open', resolve))
  const next = () => new Promise((resolve) => socket.once('message', (data) => resolve(JSON.parse(String(data)))))
  const push = (updatedAt: number) =>
    device.call('POST', 'state/push', {
      vaultId: device.vault,
      entities: [{ key: 'settings:user', ciphertextB64: random(30), updatedAt }],
    })
  const heard = next()
  expect((await push(20)).body).toEqual({ pushed: 1, cursor: 1 })
  expect(await heard).toEqual({ type: 'state_changed', cursor: 1 })
  expect((await push(10)).body.pushed).toBe(0)
  const answer = next()
  socket.send(JSON.stringify({ type: 'manifest', id: 'r_1' }))
  expect(await answer).toMatchObject({ id: 'r_1', entries: [], hasMore: false })
  socket.close()
})
