import { randomBytes, randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { tempFolder } from '../temp-folder.ts'
import { plainClient, random, sha256 } from './plain-client.ts'
import { startSyncService, type SyncService } from './service.ts'

const folder = tempFolder()
let service: SyncService
const { send, auth, newAccount, newVault } = plainClient(() => service)

beforeAll(async () => {
  service = await startSyncService(folder)
})
afterAll(() => service.stop())

test('accounts: only confirmed addresses and right keys sign in, and reset links work once', async () => {
  const [email, key] = ['ada@example.com', random(32)]
  const keys = { accountSaltB64: random(16), accountAuthKeyB64: key }
  expect((await auth('signup', { email, ...keys })).status).toBe(200)
  expect((await auth('signup', { email, ...keys })).status).toBe(409)
  expect((await auth('login', { email, authKeyB64: key })).status).toBe(403)
  service.confirm(service.mails().at(-1)!.link)
  expect((await auth('login', { email, authKeyB64: random(32) })).status).toBe(401)
  const { sessionToken, ...session } = (await auth('login', { email, authKeyB64: key })).body
  expect(session).toEqual({ userId: expect.any(String) })

  const wrapped = { encryptionSaltB64: random(16), wrappedVaultKeyB64: random(60) }
  const vaultPassword = { ...wrapped, encryptionAuthKeyB64: random(32) }
  expect((await auth('change-encryption-password', vaultPassword)).status).toBe(401)
  expect((await auth('change-encryption-password', vaultPassword, sessionToken)).status).toBe(200)
  expect((await auth('login', { email, authKeyB64: key })).body).toMatchObject(wrapped)

  await auth('request-password-reset', { email })
  const token = new URL(service.mails().at(-1)!.link).searchParams.get('token')
  const changed = { accountSaltB64: random(16), accountAuthKeyB64: random(32) }
  expect((await auth('reset-password', { token, ...changed })).status).toBe(200)
  expect((await auth('reset-password', { token, ...changed })).status).toBe(400)
  expect((await auth('salt', { email })).body.accountSaltB64).toBe(changed.accountSaltB64)
  expect((await auth('login', { email, authKeyB64: key })).status).toBe(401)
})

test('vaults: creation repeats, three at most, unseen by others, gone with their account', async () => {
  const [owner, stranger] = [await newAccount(), await newAccount()]
  const create = (name: string, operationId: string = randomUUID()) =>
    owner.call('POST', '', JSON.stringify({ operationId, name }))
  const operationId = randomUUID()
  const first = await create('One', operationId)
  expect(first.body.vaultId).toBe(`vault_${operationId.replaceAll('-', '')}`)
  expect((await create('One', operationId)).body).toEqual(first.body)
  expect((await create('Other', operationId)).body.error.code).toBe('operation_conflict')
  expect((await create('One')).body.error.code).toBe('vault_name_exists')
  await create('Two')
  await create('Three')
  expect((await create('Four')).body.error.code).toBe('vault_limit')
  expect((await stranger.call('GET', `/${first.body.vaultId}`)).status).toBe(404)

  const headers = { authorization: `Bearer ${owner.token}`, 'x-yorv-account-deletion-operation': operationId }
  expect((await owner.call('GET', '')).body.vaults).toHaveLength(3)
  service.holdDeletions()
  expect(await send('DELETE', '/api/account', headers)).toMatchObject({ status: 202, body: { status: 'in_progress' } })
  expect((await send('GET', '/api/account/deletion-status', headers)).body).toEqual({ status: 'in_progress' })
  service.finishDeletions()
  expect((await send('GET', '/api/account', headers)).body.error.code).toBe('auth')
  expect((await send('GET', '/api/account/deletion-status', headers)).body).toEqual({ status: 'completed' })
})

test('a change is decided once, and only in canonical text with the announced bytes', async () => {
  const vault = await newVault(await newAccount())
  const content = randomBytes(100)
  const text = vault.request(randomUUID(), 0, vault.putOf(content, 'a.md'))
  const { operationId, mutation } = JSON.parse(text)
  const lookUp = async (digest = sha256(text)) =>
    (await vault.call('GET', `/operations/${operationId}?epoch=1&digest=${digest}`)).body

  for (const faulty of [text.replace(',', ', '), text.replace('"itemType":"file"', '"itemType":"state"')]) {
    expect((await vault.call('POST', '/reservations', faulty)).status).toBe(400)
  }
  expect((await vault.call('POST', '/reservations', text)).body).toEqual({
    candidateId: mutation.object.id,
    state: 'reserved',
  })
  expect((await vault.upload(text, randomBytes(100))).body.error.code).toBe('ciphertext_mismatch')
  expect(await lookUp()).toBeNull()
  expect((await vault.upload(text, content)).body).toEqual({ state: 'uploaded' })

  // The answer is lost, so the device asks for the receipt, and may publish again.
  service.play({ endpoint: 'publish', fault: { kind: 'cut-answer' } })
  await expect(vault.publish(text)).rejects.toThrow()
  const receipt = await lookUp()
  expect(receipt).toMatchObject({ outcome: 'accepted', revision: 1, requestDigest: sha256(text) })
  expect(await vault.publish(text)).toEqual(receipt)
  expect((await vault.upload(text, content)).body).toEqual({ state: 'published' })
  expect((await lookUp(sha256('other'))).error.code).toBe('operation_conflict')
  expect((await vault.call('GET', '')).body.headRevision).toBe(1)
})

test('each of the eight rejections', async () => {
  const account = await newAccount()
  const vault = await newVault(account)
  const [note, other] = [randomUUID(), randomUUID()]
  await vault.put(note, 0, 'folder/note.md')

  expect(await vault.put(note, 0, 'folder/note.md')).toMatchObject({ reason: 'stale_revision', currentRevision: 1 })
  for (const path of ['folder/note.md', 'folder', 'folder/note.md/below.md']) {
    expect(await vault.put(other, 0, path), path).toMatchObject({ reason: 'path_occupied', currentRevision: 0 })
  }
  const state = vault.request(note, 1, { ...vault.putOf(randomBytes(9), ''), pathClaim: null }, { itemType: 'state' })
  expect(await vault.publish(state)).toMatchObject({ reason: 'item_type_mismatch' })
  const notUploaded = vault.request(other, 0, vault.putOf(randomBytes(9), 'b.md'))
  expect(await vault.publish(notUploaded)).toMatchObject({ reason: 'candidate_unavailable' })

  const again = { ...vault.putOf(randomBytes(9), 'folder/moved.md'), object: { kind: 'revision', revision: 1 } }
  expect(await vault.publish(vault.request(note, 1, again))).toMatchObject({ outcome: 'accepted', revision: 2 })
  service.loseObject(vault.id, 1)
  expect(await vault.publish(vault.request(note, 2, again))).toMatchObject({ reason: 'object_unavailable' })

  service.limitStorage(account.email, 50)
  expect(await vault.put(other, 0, 'b.md', randomBytes(11))).toMatchObject({ reason: 'quota_exceeded' })
  expect(await vault.put(other, 0, 'b.md', randomBytes(10))).toMatchObject({ outcome: 'accepted' })
  service.enableVault(vault.id, false)
  expect(await vault.remove(note, 2)).toMatchObject({ reason: 'vault_disabled', requiredEpoch: 1 })
  service.raiseEpoch(vault.id)
  expect(await vault.remove(note, 2)).toMatchObject({ reason: 'epoch_mismatch', requiredEpoch: 2 })
  expect((await vault.call('GET', '/changes?epoch=1&cursor=0&limit=9')).body.error.code).toBe('rejoin_required')
})

test('pages: changes without gaps, snapshots of earlier revisions, retired history', async () => {
  const account = await newAccount()
  const vault = await newVault(account)
  const [kept, deleted, late] = [randomUUID(), randomUUID(), randomUUID()].toSorted()
  const content = randomBytes(70)
  await vault.put(kept!, 0, 'kept.md')
  await vault.put(deleted!, 0, 'deleted.md')
  await vault.put(kept!, 1, 'kept.md', content)
  await vault.remove(deleted!, 2)
  // A deleted file leaves its path free.
  await vault.put(late!, 0, 'deleted.md', randomBytes(30))

  const changes = (cursor: number, limit: number) =>
    vault.call('GET', `/changes?epoch=1&cursor=${cursor}&limit=${limit}`)
  const page = (await changes(1, 3)).body
  expect(page).toMatchObject({ afterCursor: 1, throughCursor: 4, headRevision: 5, minCursor: 0, hasMore: true })
  expect(page.changes.map((change: any) => [change.revision, change.parentRevision, change.kind])).toEqual([
    [2, 0, 'put'],
    [3, 1, 'put'],
    [4, 2, 'delete'],
  ])
  expect((await account.call('GET', '')).body.vaults).toMatchObject([{ fileCount: 2, sizeBytes: 100 }])

  const snapshot = async (head: number, after: string, limit: number) =>
    (await vault.call('GET', `/checkpoint?epoch=1&headRevision=${head}&afterItemId=${after}&limit=${limit}`)).body
  expect(await snapshot(4, '', 1)).toMatchObject({ totalItems: 2, hasMore: true, throughItemId: kept })
  const { items, hasMore } = await snapshot(4, kept!, 1)
  expect(items).toMatchObject([{ head: { revision: 4, kind: 'delete' }, lastPut: { revision: 2, kind: 'put' } }])
  expect(hasMore).toBe(false)

  service.retireHistory(vault.id)
  const version = (revision: number) => `/items/${kept}/revisions/${revision}?epoch=1`
  expect((await changes(4, 9)).body.error.code).toBe('rejoin_required')
  expect((await changes(5, 9)).body).toMatchObject({ changes: [], hasMore: false })
  expect((await vault.call('GET', version(1))).body.error.code).toBe('history_retired')
  expect((await vault.call('GET', version(3))).bytes).toEqual(content)

  service.loseObject(vault.id, 3)
  service.loseObject(vault.id, 5, 10)
  const integrity = async () => (await vault.call('GET', '/integrity?epoch=1&afterRevision=0&limit=1')).body
  expect(await integrity()).toMatchObject({
    unresolved: 2,
    hasMore: true,
    issues: [{ revision: 3, reason: 'missing' }],
  })
  expect((await vault.call('GET', version(3))).body.error.code).toBe('referenced_object_missing')
  expect((await vault.call('PUT', version(3), randomBytes(70))).status).toBe(400)
  expect((await vault.call('PUT', version(3), content)).body).toEqual({ state: 'restored' })
  expect(await integrity()).toMatchObject({ unresolved: 1, issues: [{ revision: 5, reason: 'size_mismatch' }] })
})

test('the page may call it from its own origin only, and large answers are compressed', async () => {
  const preflight = (origin: string) =>
    send('OPTIONS', '/api/account', {
      origin,
      'access-control-request-headers': 'authorization,x-yorv-client-os,cookie',
    })
  expect((await preflight('http://yorv.localhost:4000')).headers).toMatchObject({
    'access-control-allow-origin': 'http://yorv.localhost:4000',
    'access-control-allow-headers': 'authorization, x-yorv-client-os',
  })
  expect((await preflight('http://yorv.localhost.example')).headers).not.toHaveProperty('access-control-allow-origin')

  const vault = await newVault(await newAccount())
  for (let index = 0; index < 4; index++) await vault.put(randomUUID(), 0, `${index}.md`)
  const path = '/changes?epoch=1&cursor=0&limit=9'
  const page = await vault.call('GET', path, undefined, { 'accept-encoding': 'gzip' })
  expect(page.headers['content-encoding']).toBe('gzip')
  expect(page.body.changes).toHaveLength(4)
})

test('faults strike as planned, and a restart keeps address, data and log', async () => {
  const account = await newAccount()
  const vault = await newVault(account)
  const note = randomUUID()

  service.play({ endpoint: 'changes', fault: { kind: 'refuse', status: 503, code: 'service_capacity', retryAfter: 7 } })
  const changes = () => vault.call('GET', '/changes?epoch=1&cursor=0&limit=9')
  expect(await changes()).toMatchObject({ status: 503, headers: { 'retry-after': '7' } })
  expect((await changes()).status).toBe(200)

  service.play({ endpoint: 'publish', fault: { kind: 'cut-request' } })
  await expect(vault.put(note, 0, 'a.md')).rejects.toThrow()
  expect((await changes()).body.headRevision).toBe(0)

  const outcomes = async () => {
    const stop = service.play({ chance: 0.5, seed: 7, fault: { kind: 'redirect', to: '/elsewhere' } })
    const statuses = []
    for (let index = 0; index < 12; index++) statuses.push((await changes()).status)
    stop()
    return statuses
  }
  const first = await outcomes()
  expect(new Set(first)).toEqual(new Set([200, 307]))
  expect(await outcomes()).toEqual(first)

  service.goOffline()
  await expect(changes()).rejects.toThrow()
  service.goOnline()
  await vault.put(note, 0, 'a.md')

  const environment = service.environment('chromium')
  await service.stop()
  service = await startSyncService(folder)
  expect(service.environment('chromium')).toEqual(environment)
  expect((await changes()).body.changes).toMatchObject([{ itemId: note }])
  const publication = service.requests().findLast(({ endpoint }) => endpoint === 'publish')!
  expect(publication).toMatchObject({ account: account.userId, status: 200 })
  expect(JSON.parse(publication.body).itemId).toBe(note)

  service.expireTokens()
  expect((await changes()).body.error.code).toBe('auth')
})
