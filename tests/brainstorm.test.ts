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
    yorv = await Driver.start({ notes: { 'Harbour.brain': JSON.stringify(board), 'Boats.md': 'Oak and larch\n' } })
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

    await yorv.page.getByRole('button', { name: 'Text card', exact: true }).click()
    await yorv.chooseFor('Harbour.brain', 'Delete')
    await yorv.page.getByRole('alertdialog').getByRole('button', { name: 'Move to Trash' }).click()
    await yorv.row('Harbour.brain').waitFor({ state: 'detached' })
    await yorv.quit()
    expect((await readdir(yorv.vault)).filter((name) => name.endsWith('.brain'))).toEqual([])
  },
)
