import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { FileApi } from '#shared/files/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase } from '../../database/index.ts'
import type { CallbackDb } from '../../database/types.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { getSyncStateRow, upsertSyncStateRow } from '../ground/index.ts'
import type { PullPlan, VaultMutationContext } from '../run/types.ts'
import { createMortalProgram } from './fixtures/mortal-program.ts'
import { applyPullPlan, createSelectiveRecoveryJournal, createSelectiveRecoveryStore } from './index.ts'

const db = createCallbackDb(getTransactionScope(openIndexDatabase(join(tempFolder(), 'index.db')).getDb()))
let devices = 0
const bytesOf = (text: string) => new TextEncoder().encode(text)
const hashOf = (text: string) => sha256Hex(bytesOf(text))
const stateOf = (text: string | null) => ({ exists: text !== null, hash: text && hashOf(text) })

/** What the vault holds, and what it is to hold after the pull. */
const FILES: Record<string, { old: string | null; new: string | null }> = {
  '/changed.md': { old: 'old text', new: 'new text' },
  '/folder/added.md': { old: null, new: 'added text' },
  '/deleted.md': { old: 'deleted text', new: null },
}

async function createDevice() {
  const vaultDir = tempFolder()
  const recoveryRoot = join(tempFolder(), 'sync-recovery')
  const remoteVaultId = `cloud-${++devices}`
  const runId = `first-${devices}`
  const read = (path: string) => (existsSync(vaultDir + path) ? readFileSync(vaultDir + path, 'utf8') : null)
  function write(path: string, text: string): void {
    mkdirSync(dirname(vaultDir + path), { recursive: true })
    writeFileSync(vaultDir + path, text)
  }
  const rowOf = (path: string, text: string, version: number) => ({
    file_path: path,
    vault_id: remoteVaultId,
    blob_id: `blob of ${path}`,
    local_version: 1,
    remote_version: version,
    local_hash: hashOf(text),
    last_synced_at: 1,
    sync_status: 'synced' as const,
    wrapped_dek: null,
    remote_head: null,
  })
  for (const [path, { old }] of Object.entries(FILES)) {
    if (old === null) continue
    write(path, old)
    await upsertSyncStateRow(db, { ...rowOf(path, old, 1), ancestor_content: old })
  }

  function journalOver(fs: FileApi, database: CallbackDb, fault?: () => void) {
    const store = createSelectiveRecoveryStore(recoveryRoot, fault)
    const binding = { localPath: vaultDir, remoteVaultId }
    return createSelectiveRecoveryJournal({ store, db: database, fs, binding })
  }

  /** What is left to do, as a run would plan it. */
  async function planPull(): Promise<PullPlan> {
    const plan: PullPlan = {
      downloaded: [],
      locallyDeleted: [],
      localDeletionPlans: [],
      renamed: [],
      quarantinedPaths: [],
      conflicts: [],
      remoteDuplicates: [],
      remoteDeletes: [],
      failed: [],
      stateUpserts: [],
      stateDeletes: [],
      liveRemotePaths: [],
      protectedHere: [],
      outdated: [],
    }
    for (const [path, { new: text }] of Object.entries(FILES)) {
      const row = await getSyncStateRow(db, path, remoteVaultId)
      if (text === null ? !row : row?.local_hash === hashOf(text)) continue
      const expected = stateOf(read(path))
      if (text === null) {
        plan.localDeletionPlans.push({
          logicalPath: path,
          expectedLocalExists: expected.exists,
          expectedLocalHash: expected.hash,
          remoteBlobId: row!.blob_id,
          remoteVersion: 2,
          tombstoneVerified: true,
        })
        plan.stateDeletes.push({ path })
        continue
      }
      const content = { hash: hashOf(text), size: text.length, read: async () => bytesOf(text) }
      const state = rowOf(path, text, 2)
      plan.stateUpserts.push({ state, ancestor: content })
      plan.downloaded.push({
        path,
        content,
        version: 2,
        metadata: {} as never,
        blobId: state.blob_id,
        expectedLocal: expected,
        desiredPostimageHash: content.hash,
      })
    }
    return plan
  }

  return {
    runId,
    read,
    write,
    row: (path: string) => getSyncStateRow(db, path, remoteVaultId),
    files: () =>
      readdirSync(vaultDir, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name).slice(vaultDir.length))
        .sort(),
    recovery: () => journalOver(createRootFileAccess(vaultDir), db),

    async pull(dieAt = Infinity, onApplied: (path: string) => void = () => {}) {
      const id = dieAt === Infinity ? `second-${runId}` : runId
      const program = createMortalProgram(dieAt)
      const fs = program.files(vaultDir)
      const mortalDb = program.db(db)
      const journal = journalOver(fs, mortalDb, program.step)
      const plan = await planPull()
      try {
        await journal.beginRun({ runId: id, startedAt: 1 })
        const { hooks } = journal
        const context: VaultMutationContext = {
          db: mortalDb,
          fs,
          vaultDir,
          vaultId: remoteVaultId,
          runId: id,
          ...hooks,
          async onLocalPathMutationApplied(mutation, outcome) {
            onApplied(mutation.dbPostcondition.path)
            await hooks.onLocalPathMutationApplied(mutation, outcome)
          },
        }
        await applyPullPlan(context, plan, { scannedPaths: new Set(), hasPublished: false, plannedRenames: new Map() })
        await journal.completeRun()
        await journal.finalizeCompletedRun(id)
      } catch (error) {
        if (!program.hasEnded()) throw error
      }
      return { hasDied: program.hasEnded(), plan }
    },
  }
}

type Device = Awaited<ReturnType<typeof createDevice>>

async function expectPulled(device: Device): Promise<void> {
  for (const [path, { new: text }] of Object.entries(FILES)) {
    expect(device.read(path)).toBe(text)
    expect((await device.row(path))?.local_hash ?? null).toBe(text && hashOf(text))
  }
}

/** Stops a pull after each of its steps in turn. */
async function stopEverywhere(look: (device: Device, dieAt: number) => Promise<void>): Promise<void> {
  for (let [first, hasDied] = [1, true]; hasDied; first += 16) {
    const all = Array.from({ length: 16 }, async (_, index) => {
      const device = await createDevice()
      const pulled = await device.pull(first + index)
      await look(device, first + index)
      return pulled.hasDied
    })
    hasDied = (await Promise.all(all)).every(Boolean)
  }
}

test('a pull that ends at any step is finished or undone', async () => {
  await stopEverywhere(async (device, dieAt) => {
    // The user, who has changed nothing, is asked nothing.
    expect(await device.recovery().recover(device.runId), `step ${dieAt}`).not.toBe('review_required')
    for (const [path, text] of Object.entries(FILES)) {
      const row = await device.row(path)
      const now = device.read(path)
      expect([text.old, text.new], `${path} at step ${dieAt}`).toContain(now)
      expect(row?.local_hash ?? null, `${path} at step ${dieAt}`).toBe(now && hashOf(now))
    }
    expect(device.files().filter((path) => path.includes('/.') && !path.startsWith('/.yorv/'))).toEqual([])
    await device.recovery().finalizeCompletedRun(device.runId)
    await device.pull()
    await expectPulled(device)
  })
})

test('what the user wrote after the end of a pull stays, and so does all that it replaced', async () => {
  const texts = new Set<string | null>()
  await stopEverywhere(async (device) => {
    device.write('/changed.md', 'edited text')
    const outcome = await device.recovery().recover(device.runId)
    expect(device.read('/changed.md')).toBe('edited text')
    if (outcome !== 'review_required') return
    const { folder } = await device.recovery().keepWhatIsThere(device.runId)
    expect(await device.recovery().recover(device.runId)).toBe('recovered')
    expect(device.read('/changed.md')).toBe('edited text')
    const kept = device.files().filter((path) => path.startsWith('/.yorv/'))
    expect(kept.every((path) => /^\/\.yorv\/sync-(recovered|deleted)\//.test(path))).toBe(true)
    expect(folder !== null).toBe(kept.length > 0)
    for (const path of kept) texts.add(device.read(path))
    expect(device.files().filter((path) => path.includes('/.') && !path.startsWith('/.yorv/'))).toEqual([])
  })
  expect([...texts].sort()).toEqual(['new text', 'old text'])
})

test('what is written to a file during the pull that has changed it is a change like any other', async () => {
  const device = await createDevice()
  const { plan } = await device.pull(Infinity, (path) => device.write(path, 'written meanwhile'))
  expect([plan.failed, plan.quarantinedPaths]).toEqual([[], []])
  expect(Object.keys(FILES).map(device.read)).toEqual(Array(3).fill('written meanwhile'))
  expect((await device.row('/changed.md'))?.local_hash).toBe(hashOf('new text'))
  expect(await device.row('/deleted.md')).toBeNull()
  expect(device.files().filter((path) => path.includes('/.') && !path.startsWith('/.yorv/'))).toEqual([])
})
