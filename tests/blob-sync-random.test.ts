import { readdirSync, writeFileSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { startDeviceLine } from './sync-service/device-line.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { notesOf, randomRun } from './sync-service/random-run.ts'
import { connectBlobDevices, keepAll, openSettings } from './sync-service/sync-steps.ts'

// A long run: SYNC_SEED=7 SYNC_STEPS=200 SYNC_DEVICES=3 npx vitest run --project program tests/blob-sync-random.test.ts
const seed = Number(process.env.SYNC_SEED ?? 1)
const steps = Number(process.env.SYNC_STEPS ?? 30)
const deviceCount = Number(process.env.SYNC_DEVICES ?? 2)

let devices: Devices
const lines = new Map<Driver, Awaited<ReturnType<typeof startDeviceLine>>>()
afterEach(async () => {
  await devices?.close()
  lines.forEach((line) => line.close())
})

const leftovers = ({ vault }: Driver) =>
  readdirSync(vault, { recursive: true }).filter((path) => /\.yorv-(pull|recovery)-/.test(String(path)))

test(`devices of the blob engine agree after ${steps} random steps, and no word is lost (seed ${seed})`, async () => {
  devices = await startDevices()
  const { service } = devices
  async function start(notes?: Record<string, string>): Promise<Driver> {
    const line = await startDeviceLine(service.origin)
    const environment = { YORV_SYNC_URL: line.origin }
    // The search by meaning would read every change on every device.
    const device = await devices.start({
      isBlobBuild: true,
      notes,
      environment,
      settings: { 'ai.semanticSearch': false },
    })
    lines.set(device, line)
    return device
  }
  const others = Array.from({ length: deviceCount - 1 }, () => start())
  const all = await Promise.all([start({ 'Start.md': '# Start\n' }), ...others])
  await connectBlobDevices(all, service)

  const setOnline = async (device: Driver, isOnline: boolean) => {
    lines.get(device)!.setOnline(isOnline)
    // A page that nobody tells of its network gives up after half a minute, and waits for its user.
    await device.page.evaluate((event) => dispatchEvent(new Event(event)), isOnline ? 'online' : 'offline')
  }
  const run = randomRun(all, seed, setOnline)
  const decide = async (device: Driver) => {
    for (const choice of await keepAll(device))
      run.log.push(`${run.log.length} ${'ABC'[all.indexOf(device)]} ${choice}`)
  }
  service.play({ fault: { kind: 'cut-answer' }, chance: 0.04, seed })
  service.play({ fault: { kind: 'cut-request' }, chance: 0.04, seed: seed + 1 })
  // Else a run is too short to be met by a power cut.
  service.play({ fault: { kind: 'delay', milliseconds: 1000 }, chance: 0.2, seed: seed + 2 })
  for (let step = 0; step < steps; step++) {
    await delay(await run.step())
    run.look()
    const device = all[step % all.length]!
    if (step % 5 === 0 && run.isRunning(device)) await decide(device)
  }
  service.stopFaults()
  await run.recover()

  /** Whether nothing waits on any device, and all hold the same. */
  async function isSettled(): Promise<boolean> {
    for (const device of all) {
      await decide(device)
      const settings = await openSettings(device, 'Sync')
      const again = settings.getByRole('button', { name: /^(Sync now|Try sync again)$/, disabled: false })
      if (await again.isVisible()) await again.click({ timeout: 500 }).catch(() => {})
      const status = await settings.getByTestId('blob-sync-status').getByRole('heading').first().innerText()
      // Copies of a conflict may wait for as long as the user likes.
      if (!/^Synced$|conflict cop(y|ies) need/.test(status)) throw new Error(status)
    }
    const [first, ...others] = all.map((device) => JSON.stringify([...notesOf(device)].toSorted()))
    return others.every((other) => other === first)
  }
  try {
    await all[0]!.until('the same notes everywhere', isSettled, 240_000)
    run.look()
    const found = { cut: run.cut, lost: run.lostWords(), leftovers: all.flatMap(leftovers) }
    expect(found).toEqual({ cut: [], lost: [], leftovers: [] })
  } catch (error) {
    throw new Error(`${run.log.join('\n')}\n${String(error).slice(0, 500)}`)
  } finally {
    const log = [run.log.join('\n'), ...all.map((device) => device.log)].join('\n\n')
    if (process.env.SYNC_LOG) writeFileSync(process.env.SYNC_LOG, log)
  }
}, 1_200_000)
