import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { createFirstCloud } from './fixtures/first-cloud.ts'
import { inspectConnectionWithRetry } from './inspect-connection.ts'
import { preflightSummarySchema, summarizePreflight } from './preflight-summary.ts'

const vaultKey = new Uint8Array(32).fill(7)
let cloud: ReturnType<typeof createFirstCloud>
let localPath: string

beforeEach(() => {
  cloud = createFirstCloud(vaultKey)
  localPath = tempFolder()
})

function inspect(settings = {}) {
  const fs = createRootFileAccess(localPath)
  return inspectConnectionWithRetry({ fs, localPath, vaultKey, transport: cloud.connect(), ...settings })
}

function fill(local: Record<string, string>, remote: [path: string, text: string][]) {
  for (const [name, text] of Object.entries(local)) writeFileSync(join(localPath, name), text)
  for (const [path, text] of remote) cloud.put(path, text)
}

test.each([
  { local: {}, remote: [], risk: 'empty' },
  { local: { 'a.md': 'a' }, remote: [], risk: 'upload_only', transfer: [1, 0] },
  {
    local: { 'a.md': 'a' },
    remote: [],
    capabilities: [],
    risk: 'upload_only',
    blocked: 'atomic_remote_commit_required',
    transfer: [1, 0],
  },
  { local: {}, remote: [['/a.md', 'abc']], risk: 'download_only', transfer: [0, 3] },
  { local: { 'a.md': 'a' }, remote: [['/a.md', 'a']], capabilities: [], risk: 'identical' },
  { local: { 'a.md': 'a' }, remote: [['/b.md', 'bb']], risk: 'merge_safe', transfer: [1, 2] },
  {
    local: { 'a.md': 'a' },
    remote: [
      ['/a.md', 'a'],
      ['/b.md', 'b'],
    ],
    capabilities: [],
    risk: 'merge_safe',
    transfer: [0, 1],
  },
  { local: { 'a.md': 'a' }, remote: [['/a.md', 'bb']], risk: 'merge_keep_both', transfer: [1, 3] },
  {
    local: { 'a.md': 'a' },
    remote: [['/a.md', 'b']],
    capabilities: [],
    risk: 'merge_blocked',
    blocked: 'conflicts_require_review',
  },
  {
    local: { 'a.md': 'a' },
    remote: [
      ['/a.md', 'a'],
      ['/a.md', 'a'],
    ],
    risk: 'remote_repair_blocked',
    blocked: 'remote_duplicate_repair_required',
  },
])('$risk of $local and $remote', async ({ local, remote, capabilities, risk, blocked, transfer = [0, 0] }) => {
  fill(local as Record<string, string>, remote as [string, string][])
  if (capabilities) cloud.capabilities = capabilities
  const plan = await inspect()
  expect(plan).toMatchObject({ risk, mergeAllowed: !blocked })
  expect(plan.blockedReason).toBe(blocked)
  expect([plan.uploadBytes, plan.downloadBytes]).toEqual(transfer)
  expect(preflightSummarySchema.safeParse(summarizePreflight(plan)).success).toBe(true)
})

test('a folder with something that the settings leave out is refused with the reason', async () => {
  mkdirSync(join(localPath, 'Archive'))
  fill({ 'a.png': 'a' }, [])
  await expect(
    inspect({ excludedFolders: ['archive'], syncToggles: { images: false, audio: true, pdf: true } }),
  ).rejects.toMatchObject({
    code: 'inspection_incomplete',
    side: 'local',
    paths: ['/Archive', '/a.png'],
    message: expect.stringContaining('/Archive (an excluded folder)'),
  })
})

test('names that are one on some devices are to be changed first', async () => {
  fill({ 'tea.md': 'a' }, [['/Tea.md', 'a']])
  await expect(inspect()).rejects.toThrow('/tea.md (its name differs from “/Tea.md” only in letter case')
})

test('a file that the service repairs meanwhile is named, a cloud vault that keeps changing is refused', async () => {
  fill({ 'a.md': 'a' }, [])
  cloud.put('/a.md', 'a', 'blob')
  let changes = 1
  cloud.intercept = (request) => {
    if (request === 'GET /api/blobs/blob' && changes-- > 0) cloud.put('/a.md', 'a', 'blob')
  }
  expect((await inspect()).risk).toBe('identical')
  changes = 2
  await expect(inspect()).rejects.toThrow('The cloud vault changed while Yorv was inspecting it.')
})
