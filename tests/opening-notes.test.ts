import { afterAll, beforeAll, expect, test } from 'vitest'
import { Driver } from './driver.ts'

const lines = (word: string) => `${`${word}\n\n`.repeat(200)}`

let yorv: Driver
beforeAll(async () => {
  yorv = await Driver.start({
    notes: {
      'Alpha.md': lines('first'),
      'Beta.md': lines('second'),
      'Budget.md': `${lines('costs')}## Lamps\n\n${lines('oil')}`,
      'Gamma.md': 'third\n',
      'Crane.md': 'grey\n',
      'Swan.md': 'white\n',
      'Work/Plan.md': 'planned\n',
      'Links.md':
        'see [[Budget#Lamps]], [[Work/Plan]], [[Gone]]\n\n| a | b |\n| - | - |\n| [[Gone]] | [[Budget#Lamps]] |\n',
    },
    settings: { 'editor.zenModeReadableWidth': false },
  })
})
afterAll(() => yorv?.close())

const scrolled = () => yorv.page.locator('.cm-scroller').evaluate(({ scrollTop }) => scrollTop)

test('a note opens at its top, and a tab where it was left', async () => {
  await yorv.openNote('Alpha', 'first')
  await yorv.page.locator('.cm-scroller').hover()
  await yorv.page.mouse.wheel(0, 960)
  await expect.poll(scrolled).toBe(960)
  await yorv.openNote('Beta', 'second', { inNewTab: true })
  await yorv.press('x')
  expect(await scrolled()).toBe(0)
  await yorv.page.getByRole('tab', { name: 'Alpha' }).click()
  await yorv.untilWritingIn('first')
  await expect.poll(scrolled).toBe(960)
  await yorv.openNote('Budget', 'costs')
  // After the next frame, the editor has restored its position.
  await yorv.page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  expect(await scrolled()).toBe(0)
})

test('links with a heading or a folder lead there, also from tables', async () => {
  await yorv.openNote('Links', 'see')
  const links = yorv.page.locator('.cm-wikilink')
  const missing = yorv.page.locator('.cm-wikilink-unresolved')
  expect([await links.count(), await missing.allTextContents()]).toEqual([5, ['Gone', 'Gone']])
  await links.first().click()
  await yorv.untilWritingIn('Lamps')
  await yorv.type('Old ')
  await yorv.untilSaved('Budget.md', `${lines('costs')}## Old Lamps\n\n${lines('oil')}`)
})

test('the way back leads to the same place, where the last words can be taken back', async () => {
  await yorv.openNote('Links', 'see')
  const before = await yorv.read('Links.md')
  await yorv.press('Control+Home')
  await yorv.type('Now ')
  await yorv.openNote('Gamma', 'third')
  await yorv.page.getByRole('button', { name: 'Go back' }).click()
  await yorv.untilWritingIn('see')
  await yorv.type('and ')
  await yorv.untilSaved('Links.md', `Now and ${before}`)
  await yorv.press('Control+z', 'Control+z')
  await yorv.untilSaved('Links.md', before)
  expect(await yorv.read('Gamma.md')).toBe('third\n')
})

test('a new daily note is written below its heading', async () => {
  await yorv.runCommand('Open Daily Note')
  await yorv.untilWritingIn(String(new Date().getFullYear()))
  await yorv.type('slept well')
  await yorv.page.locator('.cm-line', { hasText: /^slept well$/ }).waitFor()
})

test('without its readable width, Zen mode gives a note the whole window', async () => {
  const width = () =>
    yorv.page
      .locator('.cm-content')
      .first()
      .evaluate(({ clientWidth }) => clientWidth)
  expect(await width()).toBeLessThanOrEqual(750)
  await yorv.press('Control+Shift+Enter')
  await expect.poll(width).toBeGreaterThan(750)
  await yorv.press('Escape')
  await expect.poll(width).toBeLessThanOrEqual(750)
})

test('preview mode says why nothing is written, and a new note leaves it', async () => {
  const { page } = yorv
  const preview = async () => {
    await page.getByRole('button', { name: 'View options' }).click()
    await page.getByRole('menuitemcheckbox', { name: 'Preview mode', checked: false }).click()
  }
  await yorv.openNote('Gamma', 'third')
  await preview()
  await yorv.press('Control+Home', 'x')
  await page
    .getByRole('status')
    .filter({ hasText: 'Preview mode is on' })
    .getByRole('button', { name: 'Write' })
    .click()
  await yorv.type('very ')
  await yorv.untilSaved('Gamma.md', 'very third\n')
  await preview()
  await yorv.press('Control+n')
  await yorv.type('Idea\nwords')
  await yorv.untilSaved('Idea.md', 'words')
})

test('after a hundred notes in one tab, a new name is for the note that is shown', async () => {
  const rows = await Promise.all(['Swan', 'Crane'].map((name) => yorv.row(name).elementHandle()))
  await yorv.page.evaluate((both) => {
    for (let visits = 0; visits < 50; visits++) for (const row of both) (row as HTMLElement).click()
  }, rows)
  await yorv.untilWritingIn('grey')
  await yorv.openNote('Swan', 'white')
  await yorv.page.locator('.note-head .running-head').dblclick()
  await yorv.type('Goose')
  await yorv.press('Enter')
  await yorv.untilSaved('Goose.md', 'white\n')
})

test('with two panes the tree marks the note of the one in use', async () => {
  await yorv.openNote('Alpha', 'first')
  await yorv.chooseFor('Beta', 'Split Right')
  await yorv.page.locator('[data-pane="secondary"] .cm-content', { hasText: 'second' }).waitFor()
  const marked = () => yorv.page.locator('[role="treeitem"][aria-selected="true"]').allTextContents()
  await expect.poll(marked).toEqual(['Beta'])
  await yorv.page.locator('[data-pane="primary"] .cm-content').click()
  await expect.poll(marked).toEqual(['Alpha'])
})
