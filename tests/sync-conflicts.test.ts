import { existsSync } from 'node:fs'
import { readdir, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { closeSettings, openSettings, startPair, untilSynced } from './sync-service/sync-steps.ts'

const PLAN = 'Sow the carrots.\n\nMend the fence.\n'
const PDF = '.yorv/attachments/fence.pdf'

let devices: Devices
let a: Driver
let b: Driver
beforeAll(async () => {
  devices = await startDevices()
  ;[a, b] = await startPair(devices, { 'Plan.md': PLAN, [PDF]: 'old' })
}, 300_000)
afterAll(() => devices?.close())

/** A change that has rested for a while, so that it is sent at once. */
async function writeEarlier(device: Driver, name: string, text: string) {
  await device.write(name, text)
  const earlier = Date.now() / 1000 - 3600
  await utimes(join(device.vault, name), earlier, earlier)
}

const untilHolds = (device: Driver, name: string, text: string) =>
  device.until(`"${text}" in ${name}`, async () => (await device.read(name).catch(() => '')) === text)

test('a change that arrives while the user is typing takes no letter away, nor do other notes', async () => {
  await closeSettings(b)
  await b.openNote('Plan', 'Mend')
  await b.press('Control+End')
  let typed = ''
  const type = async () => {
    const word = `word${typed.length} `
    await b.page.keyboard.type(word, { delay: 15 })
    typed += word
  }
  await type()
  await writeEarlier(a, 'Plan.md', PLAN.replace('carrots', 'beans'))
  // For a moment the old file is away and the new one not in place.
  const hasArrived = async () => (await b.read('Plan.md').catch(() => '')).includes('beans')
  while (!(await hasArrived())) await type()
  const others = Array.from({ length: 12 }, (_, index) => `Seeds ${index}.md`)
  for (const name of others) await writeEarlier(a, name, `${name}\n`)
  while (!others.every((name) => existsSync(join(b.vault, name)))) await type()
  for (let count = 0; count < 5; count += 1) await type()
  const text = PLAN.replace('carrots', 'beans') + typed
  await Promise.all([untilHolds(a, 'Plan.md', text), untilHolds(b, 'Plan.md', text)])
  expect((await readdir(b.vault)).filter((name) => name.endsWith('.md')).toSorted()).toEqual(
    ['Plan.md', ...others].toSorted(),
  )
})

test('changes made apart are merged, or both kept as the user chooses', async () => {
  const text = await b.read('Plan.md')
  await b.quit()
  await writeEarlier(b, 'Plan.md', text.replace('Sow', 'Raise'))
  await writeEarlier(a, 'Plan.md', text.replace('fence', 'gate'))
  await untilPublished(a)
  await b.launch()
  const merged = text.replace('Sow', 'Raise').replace('fence', 'gate')
  await Promise.all([untilHolds(a, 'Plan.md', merged), untilHolds(b, 'Plan.md', merged)])

  await b.quit()
  await writeEarlier(b, 'Plan.md', merged.replace('Raise', 'Rake'))
  await writeEarlier(b, PDF, 'oak')
  await writeEarlier(a, 'Plan.md', merged.replace('Raise', 'Weed'))
  await writeEarlier(a, PDF, 'pine')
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
      return ['Rake', 'Weed', 'oak', 'pine'].every((word) => texts.some((text) => text.includes(word)))
    })
  }
  expect(await textsOf(a)).toEqual(await textsOf(b))
  expect(await b.read('Plan.md')).toContain('Rake')
})

/** Returns the texts of all notes and attachments. */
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
