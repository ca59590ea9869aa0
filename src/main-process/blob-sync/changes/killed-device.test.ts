import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type BindingLeaseToken, sharedBindingLease } from '#shared/sync/service/index.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import { createRootFileAccess } from '../../vault/files/index.ts'
import { createMemoryVault } from '../run/fixtures/memory-vault.ts'
import { createSyncDevice } from '../run/fixtures/sync-device.ts'
import { createMortalProgram } from './fixtures/mortal-program.ts'
import { createSelectiveRecoveryJournal, createSelectiveRecoveryStore } from './index.ts'

const [firstStep = 1, stride = 16] = (process.env['STEPS'] ?? '').split(',').filter(Boolean).map(Number)

type Device = ReturnType<typeof createSyncDevice>

let runs = 0

/** A run as the program starts it. True when it got to its end. */
async function syncSafely(device: Device, recoveryRoot: string, endsAt = Infinity): Promise<boolean> {
  const { vaultDir, db } = device
  const runId = `run-${++runs}`
  const program = createMortalProgram(endsAt)
  const binding = { localPath: vaultDir, remoteVaultId: 'cloud' }
  const [fs, mortalDb] = [program.files(vaultDir), program.db(db)]
  const store = createSelectiveRecoveryStore(recoveryRoot, program.step)
  let bindingLease: BindingLeaseToken | undefined
  const journal = createSelectiveRecoveryJournal({ store, db: mortalDb, fs, binding, getLease: () => bindingLease })
  try {
    await journal.beginRun({ runId, startedAt: 1 })
    await sharedBindingLease
      .runExclusive({ localVaultPath: vaultDir, remoteVaultId: 'cloud' }, async (lease) => {
        bindingLease = lease
        await device.run({
          db: mortalDb,
          fs,
          runId,
          bindingLease,
          transport: program.client(cloudOf(device)),
          ...journal.hooks,
        })
      })
      .finally(() => {
        bindingLease = undefined
      })
    await journal.completeRun()
    await journal.finalizeCompletedRun(runId)
    return true
  } catch (error) {
    if (!program.hasEnded()) throw error
  }

  const after = createSelectiveRecoveryJournal({
    store: createSelectiveRecoveryStore(recoveryRoot),
    db,
    fs: createRootFileAccess(vaultDir),
    binding,
  })
  if ((await after.recover(runId)) === 'review_required') await after.keepWhatIsThere(runId)
  await after.finalizeCompletedRun(runId)
  return false
}

const clouds = new WeakMap<Device, ReturnType<typeof createMemoryVault>['client']>()
const cloudOf = (device: Device) => clouds.get(device)!

const START = {
  '/changed.md': 'first\n\nsecond\n',
  '/deleted.md': 'deleted\n',
  '/named.md': 'named\n',
  '/Folder/moved.md': 'moved\n',
  '/merged.md': 'top\n\nmiddle\n\nbottom\n',
  '/disputed.md': 'one line\n',
}

async function stopAt(endsAt: number): Promise<boolean> {
  const { client } = createMemoryVault()
  const [one, other] = [0, 1].map(() => {
    const device = createSyncDevice(client, tempFolder(), tempFolder())
    clouds.set(device, client)
    return device
  }) as [Device, Device]
  const recoveryRoot = join(tempFolder(), 'sync-recovery')
  for (const [path, text] of Object.entries(START)) one.write(path, text)
  await one.sync()
  await other.sync()

  one.write('/changed.md', 'first\n\nsecond by one\n')
  one.write('/New/added.md', 'added by one\n')
  one.remove('/deleted.md')
  one.rename('/named.md', '/renamed.md')
  one.rename('/Folder/moved.md', '/Other/moved.md')
  one.write('/merged.md', 'top by one\n\nmiddle\n\nbottom\n')
  one.write('/disputed.md', 'the line of one\n')
  await one.sync()
  other.write('/merged.md', 'top\n\nmiddle\n\nbottom by other\n')
  other.write('/disputed.md', 'the line of other\n')
  other.write('/Folder/moved.md', 'moved\nwritten by other\n')
  other.write('/own.md', 'own of other\n')

  const hasEnded = await syncSafely(other, recoveryRoot, endsAt)
  for (let round = 0; round < 3; round++) {
    await syncSafely(other, recoveryRoot)
    await one.sync()
  }
  const visible = (device: Device) =>
    Object.fromEntries(
      device
        .files()
        .filter((path) => !path.startsWith('/.yorv/'))
        .map((path) => [path, device.read(path)]),
    )
  const files = visible(other)
  const where = `stopped at step ${endsAt}`
  expect(visible(one), where).toEqual(files)
  expect(files, where).toMatchObject({
    '/changed.md': 'first\n\nsecond by one\n',
    '/New/added.md': 'added by one\n',
    '/renamed.md': 'named\n',
    '/Other/moved.md': 'moved\nwritten by other\n',
    '/merged.md': 'top by one\n\nmiddle\n\nbottom by other\n',
    '/own.md': 'own of other\n',
  })
  const kept = other.keptFiles()
  expect(kept.map(other.read), where).toEqual(['deleted\n'])
  const text = Object.values(files).join('')
  expect([text.includes('the line of one'), text.includes('the line of other')], where).toEqual([true, true])
  expect(Object.keys(files), where).toHaveLength(8)
  return hasEnded
}

test('a device whose program is killed during a run catches up, and nothing is lost', async () => {
  for (let [step, hasEnded] = [firstStep, false]; !hasEnded; step += 8 * stride) {
    const outcomes = await Promise.all(Array.from({ length: 8 }, (_, index) => stopAt(step + index * stride)))
    hasEnded = outcomes.some(Boolean)
  }
}, 120_000)
