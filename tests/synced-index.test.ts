import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { readableWords } from './sync-service/stored-notes.ts'
import { ACCOUNT, startPair, untilArrived } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

const notes = { 'Garden/Beans.md': '- [ ] Water them\n', 'Garden/Peas.md': 'Some green peas.\n' }

interface Publication {
  itemId: string
  itemType: string
  mutation: { kind: string }
}

test('another device learns of renamed folders, attachments, captures and settings', async () => {
  devices = await startDevices()
  const { service } = devices
  const [a, b] = await startPair(devices, notes, { 'editor.fontSize': 21 })
  for (const device of [a, b]) await device.press('Escape')
  await b.openNote('Beans', 'Water')
  const published = () =>
    service
      .requests()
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
  await untilKnown('the capture', "SELECT 1 FROM inbox_captures WHERE raw_input LIKE '%greet%'")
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
