import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { notesOf, setPageOnline } from './sync-service/random-run.ts'
import { readableWords } from './sync-service/stored-notes.ts'
import { closeSettings, openSettings, startPair, untilArrived, untilSynced } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

async function protectFolder(yorv: Driver, name: string) {
  await yorv.protect(yorv.page.getByRole('treeitem', { name: new RegExp(`^${name}`) }))
  await yorv.page.getByRole('button', { name: 'OK', exact: true }).click()
}

async function untilSent(yorv: Driver) {
  await openSettings(yorv, 'Sync')
  await untilSynced(yorv)
  await closeSettings(yorv)
}

test.each([
  ['sends it later', 'writer'],
  ['has sent it before', 'protector'],
])(
  'who writes in a note that another device protects, and %s, keeps only the new words readable',
  async (_, offline) => {
    devices = await startDevices()
    const [a, b] = await startPair(devices, { 'Private/Old.md': 'quokkamole', 'Private/Plan.md': 'zebrafinch' })
    for (const device of [a, b]) await device.press('Escape')
    await b.openNote('Plan', 'zebrafinch')
    await b.press('Control+End')
    await setPageOnline(offline === 'writer' ? b : a, false)
    await b.type(' wombatino')
    await b.until('the saved words', async () => (await b.read('Private/Plan.md')).includes('wombatino'))
    if (offline === 'protector') await untilSent(b)
    await protectFolder(a, 'Private')
    if (offline === 'writer') await untilSent(a)
    await setPageOnline(offline === 'writer' ? b : a, true)

    let words = '… wombatino'
    await untilArrived([a, b], 'the protected note', async () => {
      await b.type(' on')
      words += ' on'
      return !existsSync(join(b.vault, 'Private/Plan.md'))
    })
    await b.type(' later')
    await untilArrived([a, b], 'the new words', async () =>
      [a, b].every((device) => [...notesOf(device).values()].join().includes(`${words} later`)),
    )
    for (const device of [a, b]) {
      expect([...notesOf(device).values()]).toEqual([`${words} later`])
      expect(readdirSync(join(device.vault, 'Private'))).toHaveLength(4)
      await untilArrived([a, b], 'nothing of the older words', async () => {
        // As when nobody uses the window for a minute.
        await device.page.evaluate(() => window.appBridge!.tidyIndex!())
        return readableWords(device.folder, ['zebrafinch', 'quokkamole']).length === 0
      })
      await untilSent(device)
    }
  },
)
