import Database from 'better-sqlite3'
import { cp, open, readdir, rename, rm, writeFile } from 'node:fs/promises'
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
  // Nothing of the old index could be read, so this start is like a first one.
  await yorv.page.getByRole('button', { name: 'OK', exact: true }).click()
  await yorv.page.getByRole('checkbox').check()
})

/** Overwrites all pages of the database that contain the words of the notes. */
async function damageWordIndex(path: string): Promise<void> {
  const index = new Database(path)
  const pages = index.prepare<[], number>("SELECT pageno - 1 FROM dbstat WHERE name = 'notes_fts_data' AND pageno > 1")
  const damaged = pages.pluck().all()
  index.close()
  const file = await open(path, 'r+')
  for (const page of damaged) await file.write(Buffer.alloc(4096, 0xff), 0, 4096, page * 4096)
  await file.close()
}

test('a damaged word index is made anew by the first search, without a new start', async () => {
  yorv = await Driver.start({ notes: { 'Old.md': 'heron\n' } })
  const isFound = async () => {
    const hits = await yorv.query("SELECT path FROM notes_fts WHERE notes_fts MATCH 'heron'")
    return hits.length === 1
  }
  await yorv.until('the note', isFound)
  await yorv.query("INSERT INTO scratchpad_entries (content, created_at) VALUES ('a jot', 1)")
  await yorv.quit()
  await damageWordIndex(join(yorv.data, 'yorv.db'))

  await yorv.launch()
  await expect(isFound()).rejects.toThrow('malformed')
  await yorv.until('the note again', isFound)
  expect(await yorv.query('SELECT content FROM scratchpad_entries')).toEqual([{ content: 'a jot' }])
  expect((await readdir(yorv.data)).filter((name) => /damaged|suspect/.test(name))).toEqual([])
})

test('what came while the disk was full is found once there is room', async () => {
  yorv = await Driver.start({ notes: { 'Old.md': 'heron\n' } })
  const isFound = async (title: string) =>
    (await yorv.query('SELECT 1 FROM notes_fts_content WHERE c1 = ?', [title])).length === 1
  await yorv.until('the first note', () => isFound('Old'))

  // With this limit, the database fails as on a full disk.
  await yorv.query('PRAGMA max_page_count = 1')
  await yorv.write('New.md', 'kingfisher '.repeat(100_000))
  await yorv.page.getByText('The disk with the index is full').waitFor()
  expect(await isFound('New')).toBe(false)
  // A new note exists all the same, and the user can write in it.
  await yorv.press('Control+n')
  await yorv.type('Heron')
  await yorv.press('Enter')
  await yorv.type('ibis')
  await yorv.untilSaved('Heron.md', 'ibis')
  await yorv.query('PRAGMA max_page_count = 1000000')
  await yorv.until('the new note', () => isFound('New'))
})

test('a folder that comes back from a backup shows what is in it, and what others write there from then on', async () => {
  yorv = await Driver.start({ notes: { 'Old.md': 'heron\n', 'Gone.md': 'gone\n' } })
  await yorv.openNote('Old', 'heron')
  const backup = join(yorv.folder, 'backup')
  await cp(yorv.vault, backup, { recursive: true })
  await writeFile(join(backup, 'Old.md'), 'grey heron\n')
  await rm(join(backup, 'Gone.md'))

  await rename(yorv.vault, join(yorv.folder, 'away'))
  await yorv.page.getByText('The vault folder is gone').waitFor()
  await rename(backup, yorv.vault)
  await yorv.page.locator('.cm-content', { hasText: 'grey heron' }).waitFor()
  await yorv.row('Gone').waitFor({ state: 'detached' })
  await yorv.write('New.md', 'kingfisher\n')
  await yorv.row('New').waitFor()

  await rename(yorv.vault, backup)
  await yorv.press('Control+Home')
  await yorv.type('A ')
  await yorv.page.getByText('Your text is kept here').waitFor()
  await yorv.row('New').click()
  await yorv.page.getByText("This note can't be read").waitFor()
  await rename(backup, yorv.vault)
  await yorv.untilSaved('Old.md', 'A grey heron\n')
  await yorv.page.locator('.cm-content', { hasText: 'kingfisher' }).waitFor()
})

test('closing the window asks first if what was typed can be neither saved nor kept', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' } })
  await yorv.openNote('Plan', 'old')
  const away = join(yorv.folder, 'away')
  const copies = join(yorv.data, 'unsaved-texts')
  await rename(yorv.vault, away)
  await rm(copies, { recursive: true, force: true })
  await writeFile(copies, 'a file where the folder should be')
  await yorv.type('typed ')
  // What can't be saved outlasts its tab.
  await yorv.press('Control+w')
  await yorv.page.locator('.cm-content').waitFor({ state: 'detached' })
  const close = () => yorv.page.getByRole('button', { name: 'Close', exact: true }).last().click()
  await close()
  await yorv.page.getByRole('button', { name: 'Keep Yorv open' }).click()
  await rename(away, yorv.vault)
  await close()
  await yorv.ended()
  expect(await yorv.read('Plan.md')).toBe('typed old\n')
})

test('a pasted picture that can not be saved waits for the vault, and is named before the window closes', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'old\n' } })
  const { page } = yorv
  await yorv.openNote('Plan', 'old')
  await yorv.press('Control+End')
  // The event below would overtake the held key.
  await page.locator('.cm-activeLine:last-child').waitFor()
  const away = join(yorv.folder, 'away')
  await rename(yorv.vault, away)
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['x'], 'boat.png', { type: 'image/png' }))
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.querySelector('.cm-content')!.dispatchEvent(paste)
  })
  await page.getByText('Your file is kept here').waitFor()
  await page.getByRole('button', { name: 'Close', exact: true }).last().click()
  await page.getByRole('alertdialog').getByText('Not saved: a file in "Plan".').waitFor()
  await page.getByRole('button', { name: 'Keep Yorv open' }).click()
  await rename(away, yorv.vault)
  await yorv.untilSaved('Plan.md', 'old\n![](attachments/boat.png)\n')
})

test('what is typed for a note that could not be created does not end in the one on show', async () => {
  yorv = await Driver.start({
    notes: { 'Alpha.md': 'first\n', Inbox: 'a file where the folder should be' },
    settings: { 'files.defaultLocation': 'inbox' },
  })
  await yorv.openNote('Alpha', 'first')
  const keyboard = await yorv.page.context().newCDPSession(yorv.page)
  await yorv.whileStalled(async () => {
    await yorv.press('Control+n')
    await keyboard.send('Input.imeSetComposition', { text: 'ri', selectionStart: 2, selectionEnd: 2 })
    await yorv.type('heron')
  })
  await yorv.page.getByText('Could not create the note').waitFor()
  await yorv.type('heron')
  await yorv.page.locator('.cm-content').click()
  await yorv.type('ibis')
  await yorv.until('what was typed last', async () => (await yorv.read('Alpha.md')).includes('ibis'))
  expect(await yorv.read('Alpha.md')).not.toContain('heron')
})
