import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase } from '../../database/index.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { decryptFileMetadata } from '../ground/index.ts'
import type { AtomicUploadOptions } from './atomic-upload-plan.ts'
import { AtomicInitialUpload } from './atomic-upload.ts'
import { createFirstCloud } from './fixtures/first-cloud.ts'
import { inspectConnectionWithRetry } from './inspect-connection.ts'
import { summarizePreflight } from './preflight-summary.ts'
import type { AtomicUploadRecord } from './types.ts'

const vaultKey = new Uint8Array(32).fill(7)
let cloud: ReturnType<typeof createFirstCloud>
let localPath: string
let saved: AtomicUploadRecord | null
let pauses: number[]
let options: AtomicUploadOptions

const write = (name: string, text: string) => writeFileSync(join(localPath, name), text)
const cloudPaths = () =>
  cloud
    .live()
    .map(({ encryptedMetadata }) => decryptFileMetadata(vaultKey, encryptedMetadata).path)
    .sort()
const syncedPaths = async () =>
  (await options.db.query<{ file_path: string }>('SELECT file_path FROM sync_state ORDER BY file_path')).map(
    ({ file_path }) => file_path,
  )

async function approve() {
  const fs = createRootFileAccess(localPath)
  const transport = cloud.connect()
  const approvedPlan = await inspectConnectionWithRetry({ fs, localPath, vaultKey, transport })
  options = {
    fs,
    db: options?.db ?? createCallbackDb(getTransactionScope(openIndexDatabase(join(tempFolder(), 'index.db')).getDb())),
    localPath,
    vaultId: 'cloud',
    vaultKey,
    transport,
    approvedPreflight: summarizePreflight(approvedPlan),
    approvedPlan,
    persist: async (record) => void (saved = record),
    sleep: async (milliseconds) => void pauses.push(milliseconds),
  }
}
const resume = () => AtomicInitialUpload.execute({ ...options, transport: cloud.connect(), persisted: saved! })

beforeEach(async () => {
  cloud = createFirstCloud(vaultKey)
  localPath = tempFolder()
  saved = null
  pauses = []
  for (const name of ['a.md', 'b.md', 'c.md']) write(name, name)
  await approve()
})

test('all files appear at once, also when the answer to the commit is lost', async () => {
  cloud.loseAnswerTo = /POST .*\/commit/
  cloud.intercept = (request) => {
    if (request.startsWith('PUT')) expect(cloudPaths()).toEqual([])
  }
  const progress: string[] = []
  const onProgress: AtomicUploadOptions['onProgress'] = ({ current, total }) =>
    void progress.push(`${current}/${total}`)
  const { uploaded } = await AtomicInitialUpload.execute({ ...options, onProgress })
  expect(progress).toEqual(['1/3', '2/3', '3/3'])
  expect(uploaded.map(({ path }) => path)).toEqual(['/a.md', '/b.md', '/c.md'])
  expect([cloudPaths(), await syncedPaths(), saved]).toEqual([
    ['/a.md', '/b.md', '/c.md'],
    ['/a.md', '/b.md', '/c.md'],
    null,
  ])
  expect(pauses).toEqual([125, 125])
})

test.each([
  ['edited', () => write('c.md', 'edited')],
  ['deleted', () => rmSync(join(localPath, 'c.md'), { force: true })],
  ['added', () => write('d.md', 'new')],
])('a file that is %s during the upload leaves the cloud vault empty', async (_how, change) => {
  cloud.intercept = (request) => {
    if (request.startsWith('PUT')) change()
  }
  await expect(AtomicInitialUpload.execute(options)).rejects.toThrow('The local snapshot changed after review.')
  expect([cloudPaths(), cloud.batches.map(({ state }) => state), saved]).toEqual([[], ['aborted'], null])
})

test('an upload that was cut off goes on with the same blobs and sends no file twice', async () => {
  let sent = 0
  cloud.intercept = (request) => {
    if (request.startsWith('PUT') && ++sent > 1) throw new Error('offline')
  }
  await expect(AtomicInitialUpload.execute(options)).rejects.toThrow('offline')
  expect(pauses).toEqual([125, 125, 125, 250, 125, 500, 125, 1000, 125, 1000, 125, 1000])
  const blobIds = saved!.affectedItems.map(({ blobId }) => blobId)

  cloud.requests.length = 0
  cloud.intercept = () => {}
  await resume()
  expect(cloud.live().map(({ blobId }) => blobId)).toEqual(blobIds)
  expect(cloud.requests.filter((request) => request.startsWith('PUT'))).toHaveLength(2)
  expect(cloud.batches).toHaveLength(1)
})

test('an upload that the service has dropped is forgotten, and can be taken back before that', async () => {
  cloud.intercept = (request) => {
    if (request.startsWith('PUT')) return Response.json({}, { status: 400 })
  }
  await expect(AtomicInitialUpload.execute(options)).rejects.toThrow('HTTP 400')
  expect(await AtomicInitialUpload.abort({ ...options, persisted: saved! })).toBeNull()
  expect([cloud.batches[0]!.state, saved]).toEqual(['aborted', null])

  await expect(AtomicInitialUpload.execute(options)).rejects.toThrow('HTTP 400')
  cloud.batches[1]!.state = 'expired'
  await expect(resume()).rejects.toThrow('Atomic initial upload expired.')
  expect(saved).toBeNull()
})

test('a differing file goes up under a name of its own that nothing else has', async () => {
  cloud.put('/a.md', 'other')
  await approve()
  const copy = `/a (sync conflict local ${options.approvedPlan!.collisions[0]!.localHash.slice(0, 12)}`
  cloud.put(`${copy}).md`, 'taken')
  await approve()
  const { uploaded } = await AtomicInitialUpload.execute(options)
  expect(uploaded.map(({ path }) => path)).toEqual(['/b.md', '/c.md', `${copy}-2).md`])
  // The copy comes with the pull that follows, which reads the whole manifest.
  expect(await syncedPaths()).toEqual(['/b.md', '/c.md'])
})
