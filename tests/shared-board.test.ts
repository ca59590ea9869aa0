import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

interface Board {
  nodes: { text: string }[]
}

const cards = (...texts: string[]) =>
  texts.map((text, at) => ({ id: text, type: 'text', text, x: 300 + at * 300, y: 200, width: 260, height: 170 }))
const board = { type: 'yorv-brainstorm', version: 1, nodes: cards('Oak', 'Ash'), edges: [] }
const textsIn = async (name: string) =>
  (JSON.parse(await yorv.read(name)) as Board).nodes.map(({ text }) => text).join()
const write = async (card: string, text: string) => {
  await yorv.page.getByRole('textbox').filter({ hasText: card }).click()
  await yorv.press('Control+a')
  await yorv.type(text)
}

test('an open board keeps what others add, and follows its new name', async () => {
  yorv = await Driver.start({ notes: { 'Brainstorms/Mind.brain': JSON.stringify(board) } })
  const { page } = yorv
  await yorv.runCommand('Open Brainstorm')
  // Sync brings a card from another machine before this one has saved its own.
  await yorv.whileStalled(async () => {
    await write('Oak', 'Elm')
    await yorv.write('Brainstorms/Mind.brain', JSON.stringify({ ...board, nodes: cards('Oak', 'Ash', 'Fir') }))
  }, 'runtime:notes:write')
  await yorv.until('all cards', async () => (await textsIn('Brainstorms/Mind.brain')) === 'Elm,Ash,Fir')
  await page.getByRole('textbox').filter({ hasText: 'Fir' }).waitFor()

  await write('Ash', 'Yew')
  await yorv.chooseFor('Mind.brain', 'Rename')
  const name = page.getByRole('tree').getByRole('textbox', { name: 'Name' })
  await name.fill('Trees')
  await name.press('Enter')
  await yorv.row('Trees.brain').waitFor()
  expect(await textsIn('Brainstorms/Trees.brain')).toBe('Elm,Yew,Fir')

  // Another program renames it, too.
  await rename(join(yorv.vault, 'Brainstorms/Trees.brain'), join(yorv.vault, 'Brainstorms/Wood.brain'))
  await yorv.row('Wood.brain').waitFor()
  await yorv.row('Trees.brain').waitFor({ state: 'detached' })

  // At once, with the last change unsaved.
  await write('Yew', 'Lime')
  await yorv.quit()
  expect(await textsIn('Brainstorms/Wood.brain')).toBe('Elm,Lime,Fir')
})
