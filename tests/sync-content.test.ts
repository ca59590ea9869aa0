import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Driver } from './driver.ts'
import { type Devices, startDevices } from './sync-service/devices.ts'
import { openSettings, startPair, untilArrived, untilSynced } from './sync-service/sync-steps.ts'

let devices: Devices
afterEach(() => devices?.close())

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

test('attachments, captures and the theme reach another device, a key does not', async () => {
  devices = await startDevices()
  const [a, b] = await startPair(devices, { 'Plan.md': 'Running water.\n' })
  await attach(a, 'Plan.md', 'map.pdf', Buffer.from('%PDF a map'))
  await attach(a, 'Plan.md', 'full.bin', Buffer.alloc(LARGEST, 'f'))
  await attach(a, 'Plan.md', 'too large.bin', Buffer.alloc(LARGEST + 1, 'l'))
  await a.page.evaluate(() => window.appBridge!.clipboardWriteText('https://quiet-rooms.invalid/papers/big-plan.pdf'))
  await a.page.evaluate(() => window.appBridge!.saveSettings({ 'ai.openai.apiKey': 'sk-1' }))
  const settings = await openSettings(a, 'Appearance')
  await settings.getByRole('combobox', { name: 'Color Mode' }).selectOption('light')
  await openSettings(a, 'Sync')

  const untilHere = (what: string, ask: () => Promise<boolean>) => untilArrived([a, b], what, ask)
  await untilHere('the attachment', async () => (await attachmentsOf(b, 'Plan.md'))['map.pdf'] === '%PDF a map')
  await untilHere('the large one', async () => (await attachmentsOf(b, 'Plan.md'))['full.bin']?.length === LARGEST)
  await untilHere('the capture', async () => (await b.query('SELECT * FROM inbox_captures')).length === 1)
  await untilHere('the theme', () => b.page.locator('html.theme-light').isVisible())
  const received = await b.page.evaluate(() => window.appBridge!.loadSettings())
  expect(received!['ai.openai.apiKey'] || null).toBe(null)
  await a.page.getByText(/too large-\w+\.bin: larger than 10 MB/).waitFor()
  await untilSynced(a)
})
