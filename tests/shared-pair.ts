import { readdirSync } from 'node:fs'
import { utimes } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { afterAll, afterEach, beforeEach } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { notesOf } from './sync-service/random-run.ts'
import { startPair, untilArrived } from './sync-service/sync-steps.ts'

/** Writes a file as if that had been done an hour ago: it needs no rest before it is sent. */
export async function writeEarlier(device: Driver, name: string, text: string): Promise<void> {
  await device.write(name, text)
  const earlier = Date.now() / 1000 - 3600
  await utimes(join(device.vault, name), earlier, earlier)
}

/** The paths of all files, except those in hidden folders. */
const filesOf = ({ vault }: Driver) =>
  readdirSync(vault, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(vault, join(entry.parentPath, entry.name)))
    .filter((path) => !path.startsWith('.'))
    .toSorted()

/**
 * Two devices on one cloud vault for all tests of a file, since connecting them takes longer than most tests. Each test
 * begins in windows that were just loaded, with notes of its own: give them names that no other test of the file uses.
 * After a test that has failed, the next one gets new devices.
 */
export function sharePair(
  start: (devices: Devices, notes: Record<string, string>) => Promise<[Driver, Driver]> = startPair,
) {
  let devices: Devices | null = null
  let pair: [Driver, Driver]
  const end = async () => {
    await devices?.close()
    devices = null
  }
  beforeEach(async () => {
    if (devices) return
    devices = await startDevices()
    pair = await start(devices, { 'Shared.md': 'shared\n' })
  }, 300_000)
  afterEach(({ task }) => (task.result?.state === 'fail' ? end() : undefined))
  afterAll(end)

  return async (notes: Record<string, string>) => {
    const { service } = devices!
    const [a, b] = pair
    await Promise.all(pair.map((device) => device.reload()))
    await untilArrived(pair, 'what the last test has left', async () => filesOf(a).join() === filesOf(b).join())
    const known = new Set([...filesOf(a), ...readdirSync(a.vault)])
    const requestCount = service.requests().length
    for (const [name, text] of Object.entries(notes)) await writeEarlier(a, name, text)
    await untilArrived(pair, 'the notes', async () => {
      const texts = await Promise.all(Object.keys(notes).map((name) => b.read(name)))
      return texts.join() === Object.values(notes).join()
    })
    return {
      a,
      b,
      service,
      /** What the service was asked since the test began. */
      requests: () => service.requests().slice(requestCount),
      /** The readable notes that have come since then, by their path. */
      newNotes: (device: Driver) => new Map([...notesOf(device)].filter(([path]) => !known.has(path))),
      /** The new files and folders at the top of the vault. */
      newAtTop: ({ vault }: Driver) =>
        readdirSync(vault)
          .filter((name) => !known.has(name))
          .toSorted(),
    }
  }
}
