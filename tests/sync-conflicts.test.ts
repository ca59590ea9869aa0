import { readdir, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import {
  connect,
  openSettings,
  setVaultPassword,
  signIn,
  signUp,
  unlock,
  untilSynced,
} from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

const PLAN = 'Sow the carrots.\n\nMend the fence.\n'
const PDF = '.yorv/attachments/fence.pdf'

/** A change that has rested for a while, so that it is sent at once. */
async function writeEarlier(device: Driver, name: string, text: string) {
  await device.write(name, text)
  const earlier = Date.now() / 1000 - 3600
  await utimes(join(device.vault, name), earlier, earlier)
}

const untilHolds = (device: Driver, name: string, text: string) =>
  device.until(`"${text}" in ${name}`, async () => (await device.read(name).catch(() => '')) === text)

test('changes made apart are merged, or both kept as the user chooses', async () => {
  devices = await startDevices()
  const notes = { 'Plan.md': PLAN, [PDF]: 'old' }
  const [a, b] = await Promise.all([devices.start({ notes }), devices.start()])
  await signUp(a, devices.service)
  await setVaultPassword(a)
  await connect(a)
  await untilSynced(a)
  await signIn(b)
  await unlock(b)
  await connect(b, 'My vault')
  await untilSynced(b)

  await b.quit()
  await writeEarlier(b, 'Plan.md', PLAN.replace('carrots', 'beans'))
  await writeEarlier(a, 'Plan.md', PLAN.replace('fence', 'gate'))
  await untilPublished(a)
  await b.launch()
  const merged = 'Sow the beans.\n\nMend the gate.\n'
  await Promise.all([untilHolds(a, 'Plan.md', merged), untilHolds(b, 'Plan.md', merged)])

  await b.quit()
  await writeEarlier(b, 'Plan.md', merged.replace('beans', 'peas'))
  await writeEarlier(b, PDF, 'here')
  await writeEarlier(a, 'Plan.md', merged.replace('beans', 'leeks'))
  await writeEarlier(a, PDF, 'there')
  await untilPublished(a)
  await b.launch()
  const settings = await openSettings(b, 'Sync')
  await expect.poll(() => settings.getByTestId('foundation-sync-status').innerText()).toBe('2 sync conflicts')
  await settings.getByRole('button', { name: /^Conflict Center/ }).click()
  for (const left of [1, 0]) {
    await settings.getByRole('button', { name: 'Keep both' }).click()
    await expect
      .poll(() => settings.getByRole('list', { name: 'Conflicts on this page' }).getByRole('button').count())
      .toBe(left)
    if (left) await settings.getByRole('list', { name: 'Conflicts on this page' }).getByRole('button').click()
  }
  for (const device of [a, b]) {
    await device.until('all versions', async () => {
      const texts = await textsOf(device)
      return ['peas', 'leeks', 'here', 'there'].every((word) => texts.some((text) => text.includes(word)))
    })
  }
  expect(await textsOf(a)).toEqual(await textsOf(b))
  expect(await b.read('Plan.md')).toContain('peas')
})

/** Of all notes and attachments. */
async function textsOf(device: Driver): Promise<string[]> {
  const names = await readdir(device.vault)
  const attachments = await readdir(join(device.vault, '.yorv/attachments'))
  const files = [
    ...names.filter((name) => name.endsWith('.md')),
    ...attachments.map((name) => `.yorv/attachments/${name}`),
  ]
  return Promise.all(files.toSorted().map((name) => device.read(name)))
}

async function untilPublished(device: Driver) {
  await expect.poll(() => device.page.getByTestId('foundation-sync-status').innerText()).not.toBe('Synced')
  await untilSynced(device)
}
