import { readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

async function open(name: string, words: string) {
  await yorv.openNote(name, words)
  await yorv.press('Control+Home')
}

test('a note in another encoding is shown, and neither a key nor a save changes a byte of it', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'plan\n' } })
  const latin = Buffer.from('Caf\xe9 cr\xe8me\n', 'latin1')
  await yorv.write('Menu.md', latin)
  const { page } = yorv
  await yorv.openNote('Menu', 'Café crème')
  await page.getByText('not UTF-8').waitFor()
  await yorv.type('lost')
  await yorv.press('Control+s')
  await page.waitForTimeout(1500)
  expect(await yorv.readBytes('Menu.md')).toEqual(latin)
})

test('who types without a pause is saved all the same', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' } })
  await open('Plan', 'old')
  const end = Date.now() + 9000
  while (Date.now() < end) await yorv.page.keyboard.type('word ', { delay: 40 })
  expect(await yorv.read('Plan.md')).toContain('word word')
})

test('what another program wrote while the user typed is kept as a copy', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' }, settings: { 'editor.autoSaveDelay': 0 } })
  const { page } = yorv
  await open('Plan', 'old')
  await yorv.type('mine ')
  await yorv.write('Plan.md', 'theirs\n')
  await yorv.press('Control+s')
  await page.getByText('changed by another program').waitFor()
  expect(await yorv.read('Plan.md')).toBe('mine old\n')
  const names = (await readdir(yorv.vault)).filter((name) => name.endsWith('.md') && name !== 'Plan.md')
  expect(await Promise.all(names.map((name) => yorv.read(name)))).toEqual(['theirs\n'])
})

test('a vault that is gone is not made anew, and gets the text once it is back', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' } })
  const { page } = yorv
  await open('Plan', 'old')
  const away = join(yorv.folder, 'away')
  await rename(yorv.vault, away)
  await yorv.type('new ')
  await page.getByText('folder is gone').waitFor()
  expect(await readdir(yorv.folder)).not.toContain('vault')
  await rename(away, yorv.vault)
  await yorv.press('Control+s')
  await yorv.untilSaved('Plan.md', 'new old\n')
})
