import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { accessibilityFaults } from './accessibility.ts'
import { Driver } from './driver.ts'
import { moduleForPage } from './module-for-page.ts'

let yorv: Driver
afterEach(() => yorv?.close())

test('the panels tell who names a note, and lead to headings and references', async () => {
  const filler = 'more\n'.repeat(80)
  yorv = await Driver.start({
    notes: {
      'Roadmap.md': `# Now\n${filler}## <a name="later"></a>Later\nend\n`,
      'Plan.md': `# Plan\n${filler}See [[Roadmap]] and the roadmap notes\n`,
      'Empty.md': '',
    },
  })
  const { page } = yorv
  const line = page.locator('.cm-activeLine')
  const countLinks = 'SELECT count(*) AS count FROM backlinks'
  await yorv.until('the index', async () => (await yorv.query(countLinks))[0]!.count === 1)
  await yorv.openNote('Roadmap', 'Now')
  await yorv.runCommand('Toggle Backlinks Panel')
  await yorv.runCommand('Toggle Outline Panel')
  await page.getByRole('tab', { name: 'Linked 1', exact: true }).waitFor()
  const other = join(yorv.vault, 'Other.md')
  await writeFile(other, 'See [[Roadmap]]\n')
  await page.getByRole('tab', { name: 'Linked 2', exact: true }).waitFor()
  await rm(other)
  await page.getByRole('tab', { name: 'Linked 1', exact: true }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Later', exact: true }).click()
  await expect.poll(() => line.innerText()).toContain('Later')

  await page.getByRole('tab', { name: 'Unlinked 1' }).click()
  const mention = page.getByRole('tabpanel').getByRole('button', { name: /Line 82/ })
  expect(await mention.locator('mark').last().innerText()).toBe('roadmap')
  await mention.click()
  await yorv.type('Here: ')
  await expect.poll(() => line.innerText()).toMatch(/^Here: See [^]*and the roadmap notes/)
  await page.getByText('No unlinked mentions found').waitFor()
  await yorv.row('Empty').click()
  await page.getByText('No headings found').waitFor()
})

test('a mention becomes a link in a note that is open with unsaved words, and its line ends stay', async () => {
  yorv = await Driver.start({
    notes: { 'Plan.md': 'old\r\nSee [[Roadmap]] and the roadmap notes\r\n' },
    settings: { 'editor.autoSaveDelay': 0 },
  })
  await yorv.openNote('Plan', 'old')
  await yorv.press('Control+Home')
  await yorv.type('new ')
  await yorv.page.evaluate(() => window.appBridge!.showQuickCapture())
  const capture = await yorv.window('quick-capture')
  await capture.evaluate(await moduleForPage('src/window/editor/panels/backlinks-service.ts'))
  const answer = await capture.evaluate(
    (path) => {
      const { built } = window as never as { built: typeof import('#editor/panels/backlinks-service.ts') }
      return built.backlinksService.rewriteMentionAsWikilink(path, 2, 'Roadmap.md')
    },
    join(yorv.vault, 'Plan.md'),
  )
  expect(answer).toEqual({ success: true, line: 'See [[Roadmap]] and the [[roadmap]] notes' })
  expect(await yorv.read('Plan.md')).toBe('new old\r\nSee [[Roadmap]] and the [[roadmap]] notes\r\n')
})

test('dropped files stand in the note in their order, and beside it as files', async () => {
  yorv = await Driver.start({
    notes: { 'My notes/Trip (May).md': 'before\n' },
    settings: { 'files.attachmentFolder': 'subfolder' },
  })
  const { page } = yorv
  const outside = join(yorv.folder, 'outside')
  await mkdir(outside)
  const png = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  )
  const files = ['b one.png', 'a two.png', 'c.pdf', 'no.txt'].map((name) => join(outside, name))
  for (const file of files) await writeFile(file, png)

  await yorv.openNote('Trip (May)', 'before')
  const place = (await page.locator('.cm-line').last().boundingBox())!
  const browser = await page.context().newCDPSession(page)
  const at = { x: place.x + 5, y: place.y + 5, data: { items: [], files, dragOperationsMask: 1 } }
  for (const type of ['dragEnter', 'dragOver'] as const) await browser.send('Input.dispatchDragEvent', { type, ...at })
  await page.getByText('Drop to insert image').waitFor()
  await browser.send('Input.dispatchDragEvent', { type: 'drop', ...at })

  const folder = 'My%20notes/assets'
  await yorv.untilSaved(
    'My notes/Trip (May).md',
    `before\n![](${folder}/b-one.png)\n![](${folder}/a-two.png)\n![[My notes/assets/c.pdf]]\n`,
  )
  expect((await readdir(join(yorv.vault, 'My notes/assets'))).sort()).toEqual(['a-two.png', 'b-one.png', 'c.pdf'])
  const pictures = page.locator('.cm-content img[src]')
  await expect
    .poll(() => pictures.evaluateAll((all) => all.map((image) => (image as HTMLImageElement).naturalWidth)))
    .toEqual([1, 1])
  // A document would keep the drag, and what is dropped, to itself.
  const frame = (await page.locator('.cm-content iframe').boundingBox())!
  const isOnDocument = () =>
    page.evaluate(({ x, y }) => document.elementFromPoint(x + 20, y + 20)?.tagName === 'IFRAME', frame)
  expect(await isOnDocument()).toBe(true)
  await browser.send('Input.dispatchDragEvent', { type: 'dragEnter', ...at })
  await page.getByText('Drop to insert image').waitFor()
  expect(await isOnDocument()).toBe(false)
  await browser.send('Input.dispatchDragEvent', { type: 'dragOver', ...at, x: 5 })
  await page.getByText('Drop to insert image').waitFor({ state: 'detached' })
})
