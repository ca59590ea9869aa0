import { existsSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { BindingEndpoint } from '#shared/sync/service/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createCallbackDb, getTransactionScope, openIndexDatabase } from '../../database/index.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { bindingFingerprint } from '../binding-identity.ts'
import type { PullDeleteMutation } from '../run/types.ts'
import {
  createRecoveryGate,
  createSelectiveRecoveryJournal,
  createSelectiveRecoveryStore,
  pullOperationId,
  type RecoveryEntry,
} from './index.ts'

const db = createCallbackDb(getTransactionScope(openIndexDatabase(join(tempFolder(), 'index.db')).getDb()))

function createGate() {
  const binding: BindingEndpoint = { localPath: realpathSync(tempFolder()), remoteVaultId: 'cloud' }
  const connections = new Map([[binding.localPath, binding.remoteVaultId]])
  const journals = createSelectiveRecoveryStore(tempFolder())
  let marker: RecoveryEntry | null = null
  let liveRun: { runId: string } | null = null
  const journalFor = (of: BindingEndpoint) =>
    createSelectiveRecoveryJournal({ store: journals, db, fs: createRootFileAccess(of.localPath), binding: of })
  const gate = createRecoveryGate({
    journals,
    journalFor,
    connections: () => connections,
    disconnectedBindings: async () => [],
    coordinator: {
      status: () => liveRun && ({ ...liveRun, ...binding, state: 'running', connection: { kind: 'active' } } as never),
    },
    markers: {
      hasUnverifiedMarkerEvidence: () => false,
      interruptedMarker: () => marker,
      clearPrerequisite: async () => void (marker = null),
    },
    setups: {
      inspectEvidence: async () => ({ state: 'empty', setup: null }),
      load: async () => null,
      adoptRecoveryRun: vi.fn(),
      recordSelectiveRecoveryCompleted: vi.fn(),
    },
    recordActivity() {},
  })
  const note = join(binding.localPath, 'note.md')

  return {
    gate,
    note,
    binding,
    connections,
    marker: () => marker,
    isLive: (runId: string | null) => void (liveRun = runId ? { runId } : null),
    begin: async (runId: string) => {
      marker = { runId, bindingFingerprint: bindingFingerprint(binding), endpointKind: 'active' }
      const journal = journalFor(binding)
      await journal.beginRun({ runId, startedAt: 1 })
      return journal
    },
    /** Ends when the note is deleted, and that not yet committed. */
    async interruptDeletion(runId: string): Promise<void> {
      writeFileSync(note, 'old text')
      const { hooks } = await this.begin(runId)
      const change = {
        kind: 'delete' as const,
        path: '/note.md',
        expected: { exists: true, hash: sha256Hex('old text') },
        remoteBlobId: 'blob',
        remoteVersion: 2,
      }
      const operationId = pullOperationId(change)
      const mutation: PullDeleteMutation = {
        ...change,
        operationId,
        dbPostcondition: { kind: 'state_delete', path: change.path, vaultId: 'cloud', runId, operationId },
      }
      await hooks.onBeforeLocalPathMutation(mutation)
      await hooks.publish(mutation, createRootFileAccess(binding.localPath))
      expect(existsSync(note)).toBe(false)
    },
  }
}

test('what an interrupted run left is undone before anything else, once for all who ask', async () => {
  const device = createGate()
  const { gate, note, marker, isLive } = device
  await device.interruptDeletion('run')
  isLive('run')
  expect(await gate.verifyRecoveryEvidence()).toBe(true)
  expect(existsSync(note)).toBe(false)
  isLive(null)
  expect(await Promise.all([gate.verifyRecoveryEvidence(), gate.verifyRecoveryEvidence()])).toEqual([true, true])
  expect([readFileSync(note, 'utf8'), marker()]).toEqual(['old text', null])
})

test('a file that was written since waits for the user, who keeps it', async () => {
  const device = createGate()
  const { gate, note, binding } = device
  await device.interruptDeletion('run')
  writeFileSync(note, 'written since')
  expect(await gate.verifyRecoveryEvidence()).toBe(false)
  expect(await gate.listRecoveryReviews()).toEqual([{ ...binding, runId: 'run', paths: ['/note.md'] }])
  const { folder } = await gate.keepWhatIsThere('run')
  expect(folder).toBe(join(binding.localPath, '.yorv/sync-recovered/run'))
  expect(readFileSync(join(folder!, 'note.md.recovered'), 'utf8')).toBe('old text')
  expect(readFileSync(note, 'utf8')).toBe('written since')
  expect(readdirSync(binding.localPath).sort()).toEqual(['.yorv', 'note.md'])
  expect(await gate.listRecoveryReviews()).toEqual([])
  expect([await gate.verifyRecoveryEvidence(), device.marker()]).toEqual([true, null])
})

test('sync is not stopped for good by a folder that is gone, a lost binding or what a power cut took', async () => {
  const deleted = createGate()
  await deleted.interruptDeletion('run')
  rmSync(deleted.binding.localPath, { recursive: true })
  expect(await deleted.gate.verifyRecoveryEvidence()).toBe(false)
  expect(await deleted.gate.listRecoveryReviews()).toHaveLength(1)
  await deleted.gate.keepWhatIsThere('run')
  expect(await deleted.gate.verifyRecoveryEvidence()).toBe(true)

  const unchanged = createGate()
  await unchanged.begin('run')
  rmSync(unchanged.binding.localPath, { recursive: true })
  expect([await unchanged.gate.verifyRecoveryEvidence(), unchanged.marker()]).toEqual([true, null])

  const unbound = createGate()
  await unbound.begin('run')
  unbound.connections.clear()
  expect(await unbound.gate.hasOrphanRecoveryJournal()).toBe(true)
  expect([await unbound.gate.verifyRecoveryEvidence(), unbound.marker()]).toEqual([true, null])

  const finalized = createGate()
  const journal = await finalized.begin('run')
  await journal.completeRun()
  await journal.finalizeCompletedRun('run')
  expect([await finalized.gate.verifyRecoveryEvidence(), finalized.marker()]).toEqual([true, null])
})

test('nothing is touched for a changed file whose binding is unknown', async () => {
  const device = createGate()
  await device.interruptDeletion('run')
  device.connections.clear()
  expect(await device.gate.verifyRecoveryEvidence()).toBe(false)
  expect(existsSync(device.note)).toBe(false)
  device.connections.set(device.binding.localPath, 'cloud')
  expect(await device.gate.verifyRecoveryEvidence()).toBe(true)
  expect(readFileSync(device.note, 'utf8')).toBe('old text')
})
