import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { notesOf } from './sync-service/random-run.ts'
import { readableWords } from './sync-service/stored-notes.ts'
import { closeSettings, startBlobPair } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

const folderRow = ({ page }: Driver, name: string) => page.getByRole('treeitem', { name: new RegExp(`^${name}`) })

test('a note that another device drags into a protected folder leaves no word of it behind', async () => {
  devices = await startDevices()
  const others = { 'Private/Old.md': 'old', 'One.md': 'one', 'Two.md': 'two', 'Three.md': 'three' }
  const [a, b] = await startBlobPair(devices, { 'Plan.md': 'zebrafinch', ...others })
  for (const device of [a, b]) await closeSettings(device)
  await a.protect(folderRow(a, 'Private'))
  await a.page.getByRole('button', { name: 'OK', exact: true }).click()
  await folderRow(a, 'Private').click()
  await a.page.getByLabel('Password', { exact: true }).fill('correct horse')
  await a.press('Enter')
  await b.until('the protected folder', async () => existsSync(join(b.vault, 'Private/Old.md.yorv-lock')))
  await a.row('Plan').dragTo(folderRow(a, 'Private'))
  await b.until('the protected note', async () => existsSync(join(b.vault, 'Private/Plan.md.yorv-lock')))
  await b.until('nothing of its words', async () => {
    // As when nobody uses the window for a minute.
    await b.page.evaluate(() => window.appBridge!.tidyIndex!())
    return readableWords(b.folder, ['zebrafinch']).length === 0
  })
  expect([...notesOf(b).keys()].toSorted()).toEqual(['One.md', 'Three.md', 'Two.md'])
})

test('who writes in a note while another device protects it goes on with the new words', async () => {
  devices = await startDevices()
  const notes = { 'Plan.md': 'zebrafinch', 'One.md': 'one', 'Two.md': 'two', 'Three.md': 'three' }
  const [a, b] = await startBlobPair(devices, notes)
  for (const device of [a, b]) await closeSettings(device)
  await b.openNote('Plan', 'zebrafinch')
  await b.press('Control+End')
  devices.service.goOffline()
  await b.type(' wombatino')
  await b.until('the saved words', async () => (await b.read('Plan.md')).includes('wombatino'))
  await a.protect(a.row('Plan'))
  devices.service.goOnline()
  let words = '… wombatino'
  await b.until('the protected note', async () => {
    await b.type(' on')
    words += ' on'
    return !(await b.read('Plan.md')).includes('zebrafinch')
  })
  await b.type(' later')
  for (const device of [a, b])
    await device.until('the new words', async () => (await device.read('Plan.md')) === `${words} later`)
  for (const device of [a, b]) expect(existsSync(join(device.vault, 'Plan.md.yorv-lock'))).toBe(true)
})
