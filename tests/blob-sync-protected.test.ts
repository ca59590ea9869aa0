import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import type { Driver } from './driver.ts'
import { startDeviceLine } from './sync-service/device-line.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { notesOf } from './sync-service/random-run.ts'
import { readableWords } from './sync-service/stored-notes.ts'
import { closeSettings, connectBlobDevices, startBlobPair } from './sync-service/sync-steps.ts'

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
  // The rows below move while the folder opens.
  await a.row('Old').waitFor()
  await b.openNote('Plan', 'zebrafinch')
  await a.row('Plan').dragTo(folderRow(a, 'Private'))
  await b.until('the protected note', async () => existsSync(join(b.vault, 'Private/Plan.md.yorv-lock')))
  await b.page.locator('.cm-content', { hasText: 'zebrafinch' }).waitFor({ state: 'detached' })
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
  const { service } = devices
  const line = await startDeviceLine(service.origin)
  onTestFinished(() => line.close())
  const environment = { YORV_SYNC_URL: line.origin }
  const [a, b] = await Promise.all([
    devices.start({ isBlobBuild: true, notes }),
    devices.start({ isBlobBuild: true, environment }),
  ])
  await connectBlobDevices([a, b], service)
  for (const device of [a, b]) await closeSettings(device)
  await b.openNote('Plan', 'zebrafinch')
  await b.press('Control+End')
  line.setOnline(false)
  await b.type(' wombatino')
  await b.until('the saved words', async () => (await b.read('Plan.md')).includes('wombatino'))
  const uploads = () => service.requests().filter(({ endpoint }) => endpoint === 'uploadBlob').length
  const known = uploads()
  await a.protect(a.row('Plan'))
  await a.until('the protected note to be sent', async () => uploads() > known)
  line.setOnline(true)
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
