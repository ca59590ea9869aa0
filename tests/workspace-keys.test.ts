import { afterEach, beforeEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
beforeEach(async () => {
  yorv = await Driver.start({
    notes: { 'Alpha.md': 'first', 'Beta.md': 'second' },
    settings: { 'editor.autoSaveDelay': 0 },
  })
  await row('Alpha').click()
  await writesIn('first')
  await row('Beta').click({ button: 'middle' })
  await writesIn('second')
})
afterEach(() => yorv?.close())

const row = (name: string) => yorv.page.getByRole('treeitem', { name, exact: true })
const press = (keys: string) => yorv.page.keyboard.press(keys)
const writesIn = (text: string, pane = 'primary') =>
  yorv.page.locator(`[data-pane="${pane}"] .cm-content:focus`, { hasText: text }).waitFor()

test('keys lead through tabs, tree and panes, and what closes leaves the cursor in the note', async () => {
  await press('Control+Tab')
  await writesIn('first')
  await press('Control+PageUp')
  await writesIn('second')

  await press('Control+\\')
  await writesIn('second', 'secondary')
  await press('F6')
  await yorv.page.locator('[role="tree"]:focus').waitFor()
  await press('Shift+F6')
  await writesIn('second', 'secondary')

  for (const [keys, field] of [
    ['Control+.', 'Scratchpad'],
    ['Control+Shift+F', 'Search notes'],
  ] as const) {
    await press(keys)
    await yorv.page.locator(`[aria-label="${field}"]:focus`).waitFor()
    await press('Escape')
    await writesIn('second', 'secondary')
  }
})

test("a click on the first pane's note shows it, from another view and in the second pane", async () => {
  await press('Control+j')
  await yorv.page.locator('.start-keys').waitFor()
  await row('Beta').click()
  await writesIn('second')

  await press('Control+\\')
  await writesIn('second', 'secondary')
  await row('Alpha').click()
  await writesIn('first', 'secondary')
  await row('Beta').click()
  await writesIn('second', 'secondary')
})

test("the browser's own keys stay with the window, also under a dialog", async () => {
  await press('Control+,')
  await yorv.page.getByRole('dialog').waitFor()
  const presses = await yorv.page.evaluateHandle(() => {
    const seen: KeyboardEvent[] = []
    addEventListener('keydown', (event) => seen.push(event), true)
    return seen
  })
  for (const keys of ['Control+p', 'Control+Shift+C', 'F7', 'Control+c']) await press(keys)
  const prevented = await presses.evaluate((seen) =>
    seen.filter((event) => event.defaultPrevented).map(({ key }) => key),
  )
  expect(prevented).toEqual(['p', 'C', 'F7'])
})

test('an export holds what was typed and not saved yet', async () => {
  await yorv.page.keyboard.type('a ')
  await yorv.page.getByRole('tab', { name: 'Beta' }).click({ button: 'right' })
  await yorv.willChoose(`${yorv.folder}/copy.md`)
  await yorv.page.getByRole('menuitem', { name: 'Export...' }).click()
  await yorv.page.getByRole('menuitem', { name: 'Markdown' }).click()
  expect(await yorv.until('the export', () => yorv.read('../copy.md'))).toBe('a second')
})

test('Enter answers the question before a deletion with its main button', async () => {
  await press('F6')
  await press('Delete')
  await yorv.page.getByRole('button', { name: 'Move to Trash' }).waitFor()
  await press('Enter')
  await row('Beta').waitFor({ state: 'detached' })
})
