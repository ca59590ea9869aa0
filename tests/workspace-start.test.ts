import { existsSync } from 'node:fs'
import { mkdir, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

const tabs = () => yorv.page.getByRole('tablist', { name: 'Open notes' }).getByRole('tab')

test('a restart brings back the open notes, each where it was left', async () => {
  const lines = Array.from({ length: 300 }, (_, i) => `Line ${i}.`)
  yorv = await Driver.start({ notes: { 'One.md': lines.join('\n\n') } })
  await yorv.openNote('One', 'Line 0.')
  await yorv.press(...Array<string>(5).fill('PageDown'))
  // The editor scrolls only with the frame that follows a key.
  const scrolled = () =>
    yorv.page
      .locator('.cm-scroller')
      .evaluate((box) => new Promise<number>((resolve) => requestAnimationFrame(() => resolve(box.scrollTop))))
  await expect.poll(scrolled).toBeGreaterThan(1000)
  const before = await scrolled()
  await yorv.press('Control+n')
  await yorv.untilSessionHolds('Untitled.md')
  await yorv.quit()
  await yorv.launch()
  await yorv.page.locator('.cm-content').waitFor()
  await expect.poll(() => tabs().allInnerTexts()).toEqual(['One', 'Untitled'])
  await expect.poll(() => yorv.page.title()).toBe('Untitled - Yorv')
  await tabs().first().click()
  await expect.poll(async () => Math.abs((await scrolled()) - before)).toBeLessThan(2)
})

test('a woken note is still awake after a restart', async () => {
  yorv = await Driver.start()
  await yorv.write('Heron.md', 'heron\n')
  const longAgo = new Date(2020, 1)
  await utimes(join(yorv.vault, 'Heron.md'), longAgo, longAgo)
  await yorv.openNote('Heron', 'heron')
  const status = () => yorv.page.getByRole('button', { name: /^Status:/ })
  await yorv.until('its rest', async () => (await status().textContent())?.includes('Idle'))
  await status().click()
  await yorv.page.getByRole('menuitem', { name: 'Move to Active' }).click()
  await yorv.until('its waking', async () => (await status().textContent()) === 'Active')
  await yorv.untilSessionHolds('Heron.md')
  await yorv.quit()
  await yorv.launch()
  // The new file appears once all files are listed. The note's age is computed from their times.
  await yorv.write('New.md', '')
  await yorv.row('New').waitFor()
  await expect.poll(() => status().textContent()).toBe('Active')
})

test('what hangs the window is not opened by the next start, and no tab is lost', async () => {
  yorv = await Driver.start({ notes: { 'One.md': '# One' } })
  await yorv.openNote('One', 'One')
  await yorv.untilSessionHolds('One.md')
  await yorv.page.evaluate(
    () =>
      void setTimeout(() => {
        for (;;);
      }),
  )
  await yorv.quit()
  await yorv.launch()
  await yorv.page.getByText('Yorv had stopped responding').waitFor()
  await yorv.press('Enter')
  // Nor by the one after it, even if the user changes nothing.
  await yorv.untilSessionHolds('"activeTabId":null')
  await yorv.kill()
  await yorv.launch()
  await tabs().waitFor()
  expect(await yorv.page.locator('.cm-content').count()).toBe(0)
  await tabs().click()
  await yorv.untilWritingIn('One')
  await yorv.untilSessionHolds('"activeTabId":"')
  // The program was ended at once, but not because the window hung.
  for (let starts = 0; starts < 2; starts++) {
    await yorv.kill()
    await yorv.launch()
  }
  await yorv.page.locator('.cm-content').waitFor()
  expect(await yorv.page.getByText('Yorv had stopped responding').count()).toBe(0)
})

test('the keys of the menu and of the window reach the workspace', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': '# Plan' } })
  await yorv.openNote('Plan', 'Plan')
  await yorv.press('Control+n')
  await yorv.until('the new note', async () => (await tabs().count()) === 2)
  await yorv.press('Control+w')
  await yorv.until('the closed tab', async () => (await tabs().count()) === 1)
  await yorv.press('Control+,')
  const settingsScreen = yorv.page.getByRole('dialog')
  await settingsScreen.waitFor()
  await yorv.press('Escape')
  await settingsScreen.waitFor({ state: 'detached' })
  await yorv.press('Control+Shift+Enter')
  await yorv.page.getByRole('button', { name: 'Esc to exit Zen' }).waitFor()
  await yorv.press('Escape')
  await yorv.page.getByText('Plan', { exact: true }).first().waitFor()
})

test('a note from outside brings its folder along, and so does a folder', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': '# Plan' } })
  const [letters, recipes] = ['Letters', 'Recipes'].map((name) => join(yorv.folder, name)) as [string, string]
  for (const folder of [letters, recipes]) await mkdir(folder)
  await writeFile(join(letters, 'Dear heron.md'), 'Dear heron')
  await writeFile(join(recipes, 'Soup.md'), 'Soup')
  await yorv.quit()
  // File managers pass the file as a URL.
  await yorv.launch([pathToFileURL(join(letters, 'Dear heron.md')).href])
  await yorv.page.locator('.cm-content', { hasText: 'Dear heron' }).waitFor()
  await yorv.quit()
  await yorv.launch([recipes])
  await yorv.row('Soup').waitFor()
  await yorv.quit()

  // One that isn't there yet is made, unless its disk may be away.
  await yorv.launch([join(yorv.folder, 'Holiday')])
  await yorv.page
    .getByRole('button', { name: /^Switch vault/ })
    .getByText('Holiday')
    .waitFor()
  await yorv.quit()
  await yorv.launch([join(yorv.folder, 'Away', 'Notes')])
  // The window may be drawn before the program has looked for the folder.
  await expect.poll(() => yorv.log).toContain("isn't there")
  expect(existsSync(join(yorv.folder, 'Away'))).toBe(false)
  await yorv.quit()

  // What can't be opened is named, and the last vault opens.
  const photo = join(yorv.folder, 'photo.txt')
  await writeFile(photo, '')
  await yorv.launch([join(yorv.folder, 'Lost.md'), photo])
  expect(yorv.log).toContain(`There is no note ${join(yorv.folder, 'Lost.md')}`)
  expect(yorv.log).toContain(`${photo} was not opened`)
})
