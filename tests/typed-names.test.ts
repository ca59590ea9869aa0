import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

const files = async () =>
  (await readdir(yorv.vault, { recursive: true })).filter((name) => !name.startsWith('.')).toSorted()

/** From now on the page's requests of this channel get no answer, as on a disk that hangs. */
const hold = (channel: string) =>
  yorv.page.evaluate((name) => {
    const { send } = WebSocket.prototype
    WebSocket.prototype.send = function (data) {
      if (!String(data).includes(`"${name}"`)) send.call(this, data)
    }
  }, channel)

/** Ends the program by a kill once it has kept these words, and starts it again. */
async function killAndStart(...words: string[]) {
  await yorv.untilKept(...words)
  await yorv.kill()
  await yorv.launch()
}

const field = () => yorv.page.getByRole('textbox', { name: 'Name' }).and(yorv.page.locator(':focus'))

test('a new note has its name and its words after a kill, also if the disk has not made it yet', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'Read [[Dune]]\n' } })
  await yorv.openNote('Plan', 'Read')
  await yorv.press('Control+n')
  await field().waitFor()
  await yorv.type('Herons')
  await killAndStart('Herons')
  await yorv.row('Herons').waitFor()
  expect(await files()).toEqual(['Herons.md', 'Plan.md'])

  await hold('runtime:notes:write')
  await yorv.press('Control+n')
  await field().waitFor()
  await yorv.type('Ibises\nThey wade.')
  await killAndStart('Ibises', 'They wade.')
  await yorv.untilSaved('Ibises.md', 'They wade.')

  await hold('runtime:notes:write')
  await yorv.openNote('Plan', 'Read')
  await yorv.page.locator('.cm-wikilink', { hasText: 'Dune' }).click()
  await yorv.type('Sand')
  await killAndStart('Sand')
  await yorv.untilSaved('Dune.md', 'Sand')
  expect(await files()).toEqual(['Dune.md', 'Herons.md', 'Ibises.md', 'Plan.md'])
})

async function closeTab() {
  await yorv.press('Control+w')
  await yorv.until('the stored tabs', async () => {
    const [row] = await yorv.query("SELECT value FROM preferences WHERE key = 'session'")
    return !String(row?.value).includes('Untitled')
  })
}

test.each<[where: string, happens: () => Promise<unknown>, others: Record<string, string>]>([
  ['the next one', closeTab, {}],
  ['one that took its file name', async () => {}, { 'Untitled.md': 'of another device\n' }],
])('what was typed for a new note that the disk never made does not end in %s', async (_where, happens, others) => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'heron\n' } })
  await yorv.openNote('Plan', 'heron')
  await hold('runtime:notes:write')
  await yorv.press('Control+n')
  await field().waitFor()
  await yorv.type('Ibises\nThey wade.')
  await yorv.untilKept('Ibises', 'They wade.')
  await happens()
  for (const [name, text] of Object.entries(others)) await yorv.write(name, text)
  // The disk is still slow when the page begins anew.
  await yorv.page.addInitScript(() => {
    const { send } = WebSocket.prototype
    const held: (() => void)[] = []
    WebSocket.prototype.send = function (data) {
      if (String(data).includes('"runtime:fs:exists"')) held.push(() => send.call(this, data))
      else send.call(this, data)
    }
    addEventListener('answers', () => {
      WebSocket.prototype.send = send
      for (const sendNow of held) sendNow()
    })
  })
  await yorv.reload()
  await yorv.press('Control+n')
  await yorv.type('Storks\nThey fly.')
  await yorv.page.locator('.cm-content', { hasText: 'They fly.' }).waitFor()
  await yorv.page.evaluate(() => dispatchEvent(new Event('answers')))
  await yorv.untilSaved('Ibises.md', 'They wade.')
  await yorv.untilSaved('Storks.md', 'They fly.')
  for (const [name, text] of Object.entries(others)) await yorv.untilSaved(name, text)
  expect(await files()).toEqual(['Ibises.md', 'Plan.md', 'Storks.md', ...Object.keys(others)])
})

test('a name that is being typed for a folder, a note or an extracted text survives a kill, with its link', async () => {
  yorv = await Driver.start({ notes: { 'Log.md': 'Before\nand then it rained', 'Old.md': 'ibis\n' } })
  await yorv.openNote('Log', 'Before')
  await yorv.press('Control+End', 'Shift+Home')
  await yorv.runCommand('Extract')
  await yorv.page.locator('[aria-label="Name"][value="and then it rained"]:focus').waitFor()
  await yorv.type('Rain')
  await killAndStart('Rain')
  await yorv.untilSaved('Log.md', 'Before\n[[Rain]]')

  await yorv.page.getByRole('button', { name: 'New folder' }).click()
  await field().waitFor()
  await yorv.type('Trips')
  await killAndStart('Trips')
  await yorv.page.getByRole('treeitem', { name: 'Trips, folder' }).waitFor()

  // The disk takes long for a name that was given.
  await hold('runtime:fs:rename')
  await yorv.row('Old').click()
  await yorv.press('F2')
  await field().waitFor()
  await yorv.type('New')
  await yorv.press('Enter')
  await killAndStart('New')
  await yorv.row('New').waitFor()
  expect(await files()).toEqual(['Log.md', 'New.md', 'Rain.md', 'Trips'])
  await yorv.until('the end of the kept names', async () => !(await readdir(join(yorv.data, 'unsaved-texts'))).length)
})
