import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

const latin1 = (text: string) => Buffer.from(text, 'latin1')

/** What must be seen of each note once it is open, and its text. */
const NOTES: Record<string, [seen: string, text: string | Uint8Array]> = {
  'Garden.md': [
    'Buy seeds',
    '- [x] Buy seeds\n- [ ] Dig !high\n- [ ] Read [[Notes #Head]] and `a #b` !high\n- [/] Call #123 due:2024-05-01\n',
  ],
  'Emoji.md': ['Water', '- [x] Water ✅ 2024-05-01\n- [ ] Weed ⏫ 📅 2024-05-01  \n'],
  'Daily/2024-05-01.md': ['Morning', 'Morning\n- [ ] Stretch\n'],
  'Daily/2024-05-02.md': ['Evening', '---\nmood: good\n---\n\nEvening'],
  'Latin.md': ['Caf', latin1('Caf\xe9 cr\xe8me\n- [x] d\xe9j\xe0 vu !high\n')],
  'Sixteen.md': ['Grüße', Buffer.from('\ufeffGrüße\r\n- [x] eins !high\r\n', 'utf16le')],
  'Dots.md': ['Below', '---\ntags:\n- a\n...\nBelow\r- [x] two !high'],
  'Mixed.md': ['one', 'one\r\ntwo\nthree\r\n\n\n- [x] four\r\nfive'],
  'Marked.md': ['Byte order', '\ufeffByte order\t\n* [ ] star  \n\n'],
}

test('a vault is byte for byte the same after it was opened, indexed and shown', async () => {
  const notes = Object.fromEntries(Object.entries(NOTES).map(([name, [, text]]) => [name, text]))
  yorv = await Driver.start({ notes, settings: { 'dailyNotes.folder': 'Daily' } })
  await yorv.until('the index', async () => {
    const [row] = await yorv.query('SELECT count(*) AS count FROM notes WHERE indexed_modified IS NOT NULL')
    return row!.count === Object.keys(NOTES).length
  })
  await yorv.until('the end of what is done once for an index', async () => {
    const [row] = await yorv.query("SELECT value FROM preferences WHERE key = 'tasksMigrationV2Done'")
    return row?.value === 'true'
  })

  for (const [name, [seen]] of Object.entries(NOTES)) {
    const title = name.slice(name.lastIndexOf('/') + 1, -3)
    await yorv.row(title).click()
    await yorv.page.locator('.cm-content', { hasText: seen }).click()
  }
  await yorv.quit()

  const names = (await readdir(yorv.vault, { recursive: true })).filter((name) => name.endsWith('.md'))
  expect(names.toSorted()).toEqual(Object.keys(NOTES).toSorted())
  for (const [name, text] of Object.entries(notes)) {
    expect(await readFile(join(yorv.vault, name)), name).toEqual(Buffer.from(text as string))
  }
})
