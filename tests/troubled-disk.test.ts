import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

test('with a damaged index the program starts, and says where the old one lies', async () => {
  yorv = await Driver.start({ isFirstDay: true })
  await yorv.quit()
  await writeFile(join(yorv.data, 'yorv.db'), 'nonsense'.repeat(1000))
  await yorv.launch()
  const message = await yorv.page.getByRole('alertdialog').textContent()
  const aside = (await readdir(yorv.data)).find((name) => name.startsWith('yorv-damaged-'))
  expect(message).toContain(join(yorv.data, aside!))
  // Nothing of the old index could be read, so this is a first start like any other.
  await yorv.page.getByRole('button', { name: 'OK', exact: true }).click()
  await yorv.page.getByRole('checkbox').check()
})

test('what came while the disk was full is found once there is room', async () => {
  yorv = await Driver.start({ notes: { 'Old.md': 'heron\n' } })
  const isFound = async (title: string) =>
    (await yorv.query('SELECT 1 FROM notes_fts_content WHERE c1 = ?', [title])).length === 1
  await yorv.until('the first note', () => isFound('Old'))

  // The database fails as on a full disk.
  await yorv.query('PRAGMA max_page_count = 1')
  await yorv.write('New.md', 'kingfisher '.repeat(100_000))
  await yorv.page.getByText('The disk with the index is full').waitFor()
  expect(await isFound('New')).toBe(false)
  await yorv.query('PRAGMA max_page_count = 1000000')
  await yorv.until('the new note', () => isFound('New'))
})
