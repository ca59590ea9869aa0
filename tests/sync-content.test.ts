import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { sharePair } from './shared-pair.ts'
import { readableWords } from './sync-service/stored-notes.ts'
import { ACCOUNT, openSettings, startPair, untilArrived, untilSynced } from './sync-service/sync-steps.ts'

const startWith = sharePair((devices, notes) => startPair(devices, notes, { 'editor.fontSize': 21 }))

const LARGEST = 10_485_760

async function attach(yorv: Driver, note: string, name: string, bytes: Buffer): Promise<void> {
  const source = join(yorv.folder, name)
  await writeFile(source, bytes)
  await yorv.page.evaluate(([path, file]) => window.appBridge!.addAttachment(path, file), [
    join(yorv.vault, note),
    source,
  ] as const)
}

/** The contents of a note's attachments, by their names. */
async function attachmentsOf(yorv: Driver, note: string): Promise<Record<string, string>> {
  const rows = await yorv.query('SELECT file_name, file_path FROM note_attachments WHERE note_path = ?', [
    join(yorv.vault, note),
  ])
  const contents = rows.map(async (row) => [row.file_name, (await readFile(String(row.file_path))).toString()])
  return Object.fromEntries(await Promise.all(contents))
}

const capturesOf = (yorv: Driver, word: string) =>
  yorv.query('SELECT 1 FROM inbox_captures WHERE raw_input LIKE ?', [`%${word}%`])

test('attachments, captures and the theme reach another device, a key does not', async () => {
  const { a, b } = await startWith({ 'Plan.md': 'Running water.\n' })
  await attach(a, 'Plan.md', 'map.pdf', Buffer.from('%PDF a map'))
  await attach(a, 'Plan.md', 'full.bin', Buffer.alloc(LARGEST, 'f'))
  await attach(a, 'Plan.md', 'too large.bin', Buffer.alloc(LARGEST + 1, 'l'))
  await a.page.evaluate(() => window.appBridge!.clipboardWriteText('https://quiet-rooms.invalid/papers/big-plan.pdf'))
  await a.page.evaluate(async () => {
    const { loadSettings, saveSettings } = window.appBridge!
    await saveSettings({ ...(await loadSettings()), 'ai.openai.apiKey': 'sk-1' })
  })
  const settings = await openSettings(a, 'Appearance')
  await settings.getByRole('combobox', { name: 'Color Mode' }).selectOption('light')
  await openSettings(a, 'Sync')

  const untilHere = (what: string, ask: () => Promise<boolean>) => untilArrived([a, b], what, ask)
  await untilHere('the attachment', async () => (await attachmentsOf(b, 'Plan.md'))['map.pdf'] === '%PDF a map')
  await untilHere('the large one', async () => (await attachmentsOf(b, 'Plan.md'))['full.bin']?.length === LARGEST)
  await untilHere('the capture', async () => (await capturesOf(b, 'big-plan')).length === 1)
  await untilHere('the theme', () => b.page.locator('html.theme-light').isVisible())
  const received = await b.page.evaluate(() => window.appBridge!.loadSettings())
  expect(received!['ai.openai.apiKey'] || null).toBe(null)
  await a.page.getByText(/too large-\w+\.bin: larger than 10 MB/).waitFor()
  await untilSynced(a)
})

interface Publication {
  itemId: string
  itemType: string
  mutation: { kind: string }
}

test('another device learns of renamed folders, attachments, captures and settings', async () => {
  const { a, b, service, requests } = await startWith({
    'Garden/Beans.md': '- [ ] Water them\n',
    'Garden/Peas.md': 'Some green peas.\n',
  })
  await b.page.getByRole('treeitem', { name: /^Garden/, expanded: false }).click()
  await b.openNote('Beans', 'Water')
  const published = () =>
    requests()
      .filter(({ endpoint }) => endpoint === 'publish')
      .map(({ body }) => JSON.parse(body) as Publication)
  const earlier = published()

  await a.page.evaluate(() => window.appBridge!.clipboardWriteText('def greet(name):\n    return "hello " + name\n'))
  await a.write('.yorv/attachments/spade.pdf', '%PDF-1.4 spade')
  await a.page.evaluate(
    (vault) =>
      window.appBridge!.runtimeDbRun(
        `INSERT INTO note_attachments (note_path, file_name, file_path, file_type, file_size, created_at)
         VALUES (?, 'spade.pdf', ?, 'document', 14, 5)`,
        [`${vault}/Garden/Beans.md`, `${vault}/.yorv/attachments/spade.pdf`],
      ),
    a.vault,
  )
  await a.page.getByRole('treeitem', { name: /^Garden/ }).click({ button: 'right' })
  await a.page.getByRole('menuitem', { name: 'Rename' }).click()
  await a.press('Control+a')
  await a.type('Orchard')
  await a.press('Enter')

  const untilKnown = (what: string, sql: string) =>
    untilArrived([a, b], what, async () => (await b.query(sql)).length > 0)
  await untilKnown('the task', "SELECT 1 FROM action_items WHERE note_path LIKE '%/Orchard/Beans.md'")
  await untilArrived([a, b], 'the capture', async () => (await capturesOf(b, 'greet')).length > 0)
  await untilKnown('the attachment', "SELECT 1 FROM note_attachments WHERE note_path LIKE '%/Orchard/Beans.md'")
  await untilArrived([a, b], 'the font size', async () => {
    const settings = JSON.parse(await readFile(join(b.data, 'settings.json'), 'utf8')) as Record<string, unknown>
    return settings['editor.fontSize'] === 21
  })
  // The open note has followed.
  await b.untilWritingIn('Water')
  await b.page.getByRole('treeitem', { name: /^Orchard/ }).waitFor()
  await b.page.getByRole('treeitem', { name: /^Garden/ }).waitFor({ state: 'detached' })
  await b.press('Control+End')
  await b.type('Often.')
  await untilArrived([a, b], 'the typed text', async () => (await a.read('Orchard/Beans.md')).includes('Often.'))
  await b.press('Control+Shift+F')
  await b.page.getByRole('textbox', { name: 'Search vault' }).fill('green peas')
  await b.page.getByRole('region', { name: 'Matches search results' }).getByText('green peas').last().click()
  await b.untilWritingIn('green peas')
  // The files were moved, and not deleted and created again.
  const later = published().slice(earlier.length)
  const files = earlier.filter(({ itemType }) => itemType === 'file').map(({ itemId }) => itemId)
  expect(files).toHaveLength(2)
  expect(later.map(({ itemId }) => itemId)).toEqual(expect.arrayContaining(files))
  expect(later.filter(({ mutation }) => mutation.kind === 'delete')).toEqual([])

  // The service can read its users' addresses and the names of their cloud vaults, and nothing else.
  const secret = ['Orchard', 'Beans.md', 'Water them', 'spade.pdf', '%PDF-1.4', 'def greet', 'fontSize']
  const words = [ACCOUNT.email, 'My vault', ACCOUNT.password, ACCOUNT.vaultPassword, ...secret]
  expect(readableWords(service.folder, words)).toEqual([ACCOUNT.email, 'My vault'])
})
