import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { sharePair } from './shared-pair.ts'
import { setPageOnline } from './sync-service/random-run.ts'
import { readableWords } from './sync-service/stored-notes.ts'
import { closeSettings, openSettings, untilArrived, untilSynced } from './sync-service/sync-steps.ts'

const startWith = sharePair()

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
  ['sends it later', 'writer', 'Private'],
  ['has sent it before', 'protector', 'Letters'],
])(
  'who writes in a note that another device protects, and %s, keeps only the new words readable',
  async (_, offline, folder) => {
    const name = `${folder} plan`
    const file = `${folder}/${name}.md`
    const { a, b, newNotes } = await startWith({ [`${folder}/Old.md`]: 'quokkamole', [file]: 'zebrafinch' })
    await b.page.getByRole('treeitem', { name: new RegExp(`^${folder}`), expanded: false }).click()
    await b.openNote(name, 'zebrafinch')
    await b.press('Control+End')
    await setPageOnline(offline === 'writer' ? b : a, false)
    await b.type(' wombatino')
    await b.until('the saved words', async () => (await b.read(file)).includes('wombatino'))
    if (offline === 'protector') await untilSent(b)
    // The device that takes the older words out of the note tells what is still readable.
    const message =
      offline === 'writer'
        ? b.page.getByText('Unlock its folder to protect your new words, too.')
        : a.page.getByText(`Some files in "${folder}" can be read without the password until you unlock it.`)
    const isTold = message.waitFor({ timeout: 120_000 })
    await protectFolder(a, folder)
    if (offline === 'writer') await untilSent(a)
    await setPageOnline(offline === 'writer' ? b : a, true)

    let words = '… wombatino'
    await untilArrived([a, b], 'the protected note', async () => {
      await b.type(' on')
      words += ' on'
      return !existsSync(join(b.vault, file))
    })
    await isTold
    await b.type(' later')
    await untilArrived([a, b], 'the new words', async () =>
      [a, b].every((device) => [...newNotes(device).values()].join().includes(`${words} later`)),
    )
    for (const device of [a, b]) {
      expect([...newNotes(device).values()]).toEqual([`${words} later`])
      expect(readdirSync(join(device.vault, folder))).toHaveLength(4)
      await untilArrived([a, b], 'nothing of the older words', async () => {
        // As when nobody uses the window for a minute.
        await device.page.evaluate(() => window.appBridge!.tidyIndex!())
        return readableWords(device.folder, ['zebrafinch', 'quokkamole']).length === 0
      })
      await untilSent(device)
    }
  },
)
