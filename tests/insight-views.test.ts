import { access, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

/** The card is on the screen; its picture is twice as large. */
async function savedPicture(): Promise<{ name: string; width: number }> {
  await yorv.page.getByRole('button', { name: 'Share' }).click()
  const downloading = yorv.page.waitForEvent('download')
  await yorv.page.getByRole('button', { name: 'Download as PNG' }).click()
  const download = await downloading
  const file = join(yorv.folder, download.suggestedFilename())
  await download.saveAs(file)
  await yorv.page.getByRole('dialog').getByRole('button', { name: 'Close' }).click()
  return { name: download.suggestedFilename(), width: PNG.sync.read(await readFile(file)).width }
}

test('notes are put aside, woken and deleted, and the reports tell of them', async () => {
  const names = Array.from({ length: 30 }, (_, at) => `Note ${at + 10}`)
  yorv = await Driver.start({
    notes: Object.fromEntries(names.map((name) => [`${name}.md`, `#harbour\n\nOf ${name}`])),
  })
  const { page } = yorv
  const bucket = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const view = page.getByRole('main')
  const row = (name: string) => view.getByRole('listitem').filter({ hasText: name })
  const bar = page.getByRole('toolbar', { name: 'Selected notes' })

  await bucket('active')
  await view.getByRole('button', { name: 'Show more (6 remaining)' }).click()
  await expect.poll(() => view.getByRole('listitem').count()).toBe(30)

  await yorv.press('Control+a')
  await bar.getByText('30 selected').waitFor()
  await yorv.press('Escape')
  for (const name of ['Note 11', 'Note 12'])
    await row(name)
      .getByText(name)
      .click({ modifiers: ['Control'] })
  await bar.getByText('2 selected').waitFor()
  // The note leaves the list, and with it the selection.
  await row('Note 12').getByRole('button', { name: 'Move to Inbox' }).click()
  await bar.getByText('1 selected').waitFor()
  await bar.getByRole('button', { name: 'Delete' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Move to Trash' }).click()
  await row('Note 11').waitFor({ state: 'detached' })
  await access(join(yorv.vault, 'Note 12.md'))
  await expect(access(join(yorv.vault, 'Note 11.md'))).rejects.toThrow()

  await bucket('inbox')
  await row('Note 12').getByRole('button', { name: 'Activate' }).click()
  await view.getByText('No notes in Inbox').waitFor()

  const counted = 'SELECT count(DISTINCT note_path) AS notes FROM note_tags'
  await yorv.until('the tags', async () => (await yorv.query(counted))[0]?.notes === 29)
  await yorv.runCommand('Weekly Digest')
  await view.getByText('Created29').waitFor()
  await row('#harbour').getByText('29 notes').waitFor()
  expect(await savedPicture()).toEqual({ name: expect.stringMatching(/^yorv-digest-.+\.png$/), width: 880 })
  await yorv.runCommand('Vault Insight')
  await view.getByText('Total Notes29').waitFor()
  expect(await savedPicture()).toEqual({ name: 'yorv-vault-insight.png', width: 880 })
})
