import { writeFileSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { notesOf, randomRun } from './sync-service/random-run.ts'
import {
  connect,
  openSettings,
  setVaultPassword,
  settleConflicts,
  signIn,
  signUp,
  unlock,
  untilSynced,
} from './sync-service/sync-steps.ts'

// A long run: SYNC_SEED=7 SYNC_STEPS=200 SYNC_DEVICES=3 npx vitest run --project program tests/sync-random.test.ts
const seed = Number(process.env.SYNC_SEED ?? 1)
const steps = Number(process.env.SYNC_STEPS ?? 30)
const deviceCount = Number(process.env.SYNC_DEVICES ?? 2)

let devices: Devices
afterEach(() => devices?.close())

/** Whether all devices say that they are done and hold the same. */
async function isSettled(all: Driver[], log: string[]): Promise<boolean> {
  for (const device of all) {
    await settleConflicts(device, log)
    const settings = await openSettings(device, 'Sync')
    const again = settings.getByRole('button', { name: /^(Sync now|Retry)$/ }).last()
    await again.click({ timeout: 1000 }).catch(() => {})
    await untilSynced(device, 20_000)
  }
  // Letter case doesn't travel.
  const notes = (device: Driver) => [...notesOf(device)].map(([path, text]) => [path.toLowerCase(), text])
  const [first, ...others] = all.map((device) => JSON.stringify(notes(device).toSorted()))
  return others.every((other) => other === first)
}

test(`devices agree after ${steps} random steps, and no word is lost (seed ${seed})`, async () => {
  devices = await startDevices()
  // The search by meaning would read every change on every device.
  const settings = { 'ai.semanticSearch': false }
  const { service } = devices
  const first = await devices.start({ settings, notes: { 'Start.md': '# Start\n' } })
  await signUp(first, service)
  await setVaultPassword(first)
  await connect(first)
  await untilSynced(first)
  const all = [first]
  while (all.length < deviceCount) {
    const device = await devices.start({ settings })
    await signIn(device)
    await unlock(device)
    await connect(device, 'My vault')
    await untilSynced(device)
    all.push(device)
  }

  const run = randomRun(all, seed)
  service.play({ fault: { kind: 'cut-answer' }, chance: 0.04, seed })
  service.play({ fault: { kind: 'cut-request' }, chance: 0.04, seed: seed + 1 })
  for (let step = 0; step < steps; step++) {
    await delay(await run.step())
    run.look()
  }
  service.stopFaults()
  await run.recover()
  try {
    await all[0]!.until('the same notes everywhere', () => isSettled(all, run.log), 900_000)
  } catch (error) {
    throw new Error(`${run.log.join('\n')}\n${String(error).slice(0, 500)}`)
  } finally {
    if (process.env.SYNC_LOG) writeFileSync(process.env.SYNC_LOG, run.log.join('\n'))
  }
  run.look()
  expect({ cut: run.cut, lost: run.lostWords() }, run.log.join('\n')).toEqual({ cut: [], lost: [] })
}, 2_400_000)
