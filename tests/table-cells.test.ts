import { afterEach, beforeEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

const table = (cell: string) =>
  `first line\n\n| Name | Task |\n| --- | --- |\n| Ben | ${cell} |\n| Ida | row |\n\nlast\n`

let yorv: Driver
beforeEach(async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': table('sail'), 'Other.md': 'other' } })
  await yorv.openNote('Plan', 'first')
})
afterEach(() => yorv?.close())

const cell = (words: string) => yorv.page.locator('td', { hasText: words })
const untilInCell = (words: string) => yorv.page.locator('td:focus', { hasText: words }).waitFor()
const tab = (name: string) => yorv.page.getByRole('tab', { name, exact: true })

test('whoever comes back to a note goes on writing in the cell that they had left', async () => {
  const { page } = yorv
  await cell('sail').click()
  await yorv.type('a ')
  let written = 'a'
  const ways: [word: string, leave: () => Promise<unknown>][] = [
    [
      'search',
      async () => {
        await yorv.press('Control+f')
        await page.getByRole('textbox', { name: 'Find...' }).or(page.getByPlaceholder('Find...')).waitFor()
        await yorv.press('Escape')
      },
    ],
    [
      'tab',
      async () => {
        await yorv.openNote('Other', 'other', { inNewTab: true })
        await tab('Plan').click()
      },
    ],
    [
      'keys',
      async () => {
        await yorv.press('Control+Tab')
        await yorv.untilWritingIn('other')
        await yorv.press('Control+Tab')
      },
    ],
    [
      'tree',
      async () => {
        await yorv.openNote('Other', 'other')
        await yorv.row('Plan').click()
      },
    ],
    [
      'dashboard',
      async () => {
        await yorv.press('Control+j')
        await page.getByRole('region', { name: 'Create' }).waitFor()
        await tab('Plan').click()
      },
    ],
    ['outline', () => yorv.press('Control+Shift+o', 'Control+Shift+o')],
    ['split', () => yorv.press('Control+\\')],
    ['pane', () => yorv.press('Control+Alt+w')],
    [
      'restart',
      async () => {
        await yorv.quit()
        await yorv.launch()
      },
    ],
  ]
  for (const [word, leave] of ways) {
    await leave()
    if (word === 'restart') await untilInCell(written)
    await yorv.type(`${word} `)
    written += ` ${word}`
    await yorv.untilSaved('Plan.md', table(written))
  }
})

test('what was found in a table is gone on with in its cell', async () => {
  await yorv.press('Control+f')
  await yorv.type('sail')
  await yorv.page.getByText('1/1', { exact: true }).waitFor()
  await yorv.press('Escape')
  await untilInCell('sail')
  await yorv.press('End')
  await yorv.type('ing')
  await yorv.press('Enter')
  await yorv.type('Q')
  await yorv.untilSaved('Plan.md', table('sailing').replace('row', 'Q'))
  expect(await yorv.page.locator('td:focus').textContent()).toBe('Q')
  // The search goes on from there, back to the word and in it.
  await yorv.press('F3')
  await untilInCell('sailing')
  await yorv.type('row')
  await yorv.untilSaved('Plan.md', table('rowing').replace('row |', 'Q |'))
})

test('a click in the margin beside a table leads into the nearest cell', async () => {
  const { x, y, height } = (await cell('Ben').boundingBox())!
  await yorv.page.mouse.click(x - 20, y + height / 2)
  await yorv.type('!')
  await yorv.untilSaved('Plan.md', table('sail').replace('Ben', 'Ben!'))
})

test('a template that is inserted from a cell stands below the table', async () => {
  await yorv.write('Templates - Yorv/Two.md', 'one\ntwo')
  await cell('sail').click()
  await yorv.press('Control+Alt+t')
  await yorv.type('Two')
  await yorv.page.getByRole('row', { name: 'Two' }).waitFor()
  await yorv.press('Enter')
  await yorv.untilSaved('Plan.md', table('sail').replace('row |\n', 'row |\n\none\ntwo\n'))
})
