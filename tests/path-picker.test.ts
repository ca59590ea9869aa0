import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Driver } from './driver.ts'

test('without dialogs of the desktop, folders and files are chosen in the page', async () => {
  const yorv = await Driver.start({ notes: { 'Trips/Plan.md': 'old', 'Travel.md': '' } })
  onTestFinished(() => yorv.close())
  const { page, vault, folder } = yorv
  await mkdir(join(folder, 'bin'))
  await writeFile(join(folder, 'bin/zenity'), '#!/bin/sh\necho "cannot open display" >&2\nexit 1\n', { mode: 0o755 })
  await page.getByRole('treeitem', { name: 'Trips' }).waitFor()
  const picker = page.getByRole('dialog')
  const field = picker.getByLabel('Path')

  const chosen = page.evaluate(() => window.appBridge!.selectFolder())
  await field.fill(`${vault}/nowhere`)
  expect(await picker.getByRole('button', { name: 'Choose' }).isDisabled()).toBe(true)
  await field.fill(`${vault}/tr`)
  await picker.getByRole('button', { name: 'Trips' }).click()
  await picker.getByRole('button', { name: 'Choose' }).click()
  expect(await chosen).toBe(join(vault, 'Trips'))

  const saved = page.evaluate(() => window.appBridge!.exportToMarkdown('new', 'Plan.md'))
  for (const name of ['vault', 'Trips', 'Save']) await picker.getByRole('button', { name, exact: true }).click()
  await page.getByRole('button', { name: 'Replace' }).click()
  expect(await saved).toEqual({ success: true, path: join(vault, 'Trips/Plan.md') })
  expect(await readFile(join(vault, 'Trips/Plan.md'), 'utf8')).toBe('new')

  // The name gets its ending, and may only then be that of another file.
  const named = page.evaluate(() => window.appBridge!.exportToMarkdown('newer', 'Plan.md'))
  await field.fill(`${vault}/Trips/Plan`)
  await picker.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Replace' }).click()
  expect(await named).toEqual({ success: true, path: join(vault, 'Trips/Plan.md') })

  const cancelled = page.evaluate(() => window.appBridge!.chooseAttachment())
  await field.press('Escape')
  expect(await cancelled).toEqual({ success: true, cancelled: true })
})
