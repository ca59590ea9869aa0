import { readdir } from 'node:fs/promises'
import { afterAll, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterAll(() => yorv?.close())

const link = (id: string, url: string, y: number) => {
  return { id, type: 'link', x: 900, y, width: 240, height: 160, ref: { url } }
}
const board = {
  type: 'yorv-brainstorm',
  version: 1,
  nodes: [
    { id: 'note', type: 'note', x: 300, y: 100, width: 260, height: 170, ref: { vaultPath: '/Boats.md' } },
    link('file', 'file:///etc/hostname', 100),
    link('own', 'http://yorv.localhost/', 300),
  ],
  edges: [],
  viewport: { x: 0, y: 0, zoom: 1 },
}

test(
  'a board is the same after a restart, loads nothing of ours, and stays deleted',
  { timeout: 240_000 },
  async () => {
    const plan = '![[Harbour.brain]]\n\nWhere to go\n'
    yorv = await Driver.start({
      notes: { 'Harbour.brain': JSON.stringify(board), 'Boats.md': 'Oak and larch\n', 'Plan.md': plan },
    })
    const open = async () => {
      await yorv.row('Harbour.brain').click()
      await yorv.page.getByText('Oak and larch').waitFor()
    }
    const places = () =>
      yorv.page
        .locator('[data-brainstorm-node-id]')
        .evaluateAll((cards) => cards.map((card) => [card.textContent, card.getAttribute('style')]))
    await open()
    expect(await yorv.page.locator('[data-brainstorm-node-id] iframe').count()).toBe(0)
    await yorv.page.getByRole('button', { name: 'Text card', exact: true }).click()
    await yorv.page.getByRole('textbox', { name: 'Text card' }).click()
    await yorv.type('Masts')
    await yorv.page.getByRole('button', { name: 'Zoom in' }).click()
    const before = await places()
    expect(before).toHaveLength(4)
    // At once, with the last changes unsaved.
    await yorv.quit()
    await yorv.launch()
    await open()
    await yorv.page.getByText('105%').waitFor()
    expect(await places()).toEqual(before)
    await yorv.page.getByText('Masts').waitFor()

    // Links name a board with its ending.
    await yorv.openNote('Plan', 'Where to go')
    await yorv.row('Harbour.brain').dragTo(yorv.page.getByText('Where to go'))
    await yorv.until('the link', async () => (await yorv.read('Plan.md')).split('[[Harbour.brain]]').length === 3)
    await yorv.page.getByRole('button', { name: 'Harbour.brain' }).click()
    await yorv.page.getByText('Masts').waitFor()

    // A card doesn't let anybody write in a deleted note, which would bring its file back.
    await yorv.chooseFor('Boats', 'Delete')
    await yorv.page.getByRole('alertdialog').getByRole('button', { name: 'Move to Trash' }).click()
    await yorv.page.getByText('It may have been moved or deleted').waitFor()

    await yorv.page.getByRole('button', { name: 'Text card', exact: true }).click()
    await yorv.chooseFor('Harbour.brain', 'Delete')
    await yorv.page.getByRole('alertdialog').getByRole('button', { name: 'Move to Trash' }).click()
    await yorv.row('Harbour.brain').waitFor({ state: 'detached' })
    await yorv.quit()
    expect((await readdir(yorv.vault)).filter((name) => name.endsWith('.brain'))).toEqual([])
  },
)

test('keys and drops on a board change no note', async () => {
  const text = 'Oak and larch\n'
  yorv = await Driver.start({
    notes: { 'Harbour.brain': JSON.stringify(board), 'Boats.md': text, 'Fleet/Masts.md': 'Tall\n' },
  })
  const { page } = yorv
  const canvas = page.getByRole('application', { name: 'Board' })
  const cards = page.locator('[data-brainstorm-node-id]')
  await page.evaluate(() => navigator.clipboard.writeText('https://example.com/'))
  await yorv.row('Harbour.brain').click()
  const words = page.getByText('Oak and larch')
  await words.waitFor()

  await page.getByRole('tab', { name: 'Harbour' }).click()
  await expect.poll(() => canvas.evaluate((element) => element === document.activeElement)).toBe(true)
  await yorv.press('Delete')

  await words.dblclick()
  await canvas.click({ position: { x: 500, y: 500 } })
  await yorv.press('Control+x', 'Control+v')
  await expect.poll(() => cards.count()).toBe(4)

  await words.dblclick()
  const folder = page.getByRole('treeitem', { name: /^Fleet/ })
  for (let click = 0; click < 2; click++) await folder.click()
  await yorv.press('Control+x', 'Control+v')

  await yorv.row('Masts').dragTo(words)
  await page.getByText('Tall').waitFor()
  await expect.poll(() => cards.count()).toBe(5)
  await yorv.quit()
  expect(await yorv.read('Boats.md')).toBe(text)
})
