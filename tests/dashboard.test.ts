import { expect, test, afterEach } from 'vitest'
import { addDaysToDate, parseLocalDate, todayDateString } from '../src/shared/paths/date-keys.ts'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

const today = todayDateString()
const noteOf = (date: string) => `Daily Notes - Yorv/${date}.md`

test('Today is the way home, and the dashboard comes back as it was left', async () => {
  yorv = await Driver.start({
    notes: { [noteOf(today)]: '# Today\n', 'Old.md': 'Old words', 'sea.svg': '<svg />' },
    settings: { 'appearance.dashboardCover': 'custom:sea.svg' },
  })
  const { page } = yorv
  await page.locator('[data-cover] > [style*="svg+xml"]').waitFor({ state: 'attached' })
  const begin = async (tile: string) => {
    await yorv.press('Control+j')
    await page.getByRole('region', { name: 'Create' }).getByRole('button', { name: tile }).click()
  }
  await begin('Daily log')
  await yorv.untilWritingIn('Today')
  await begin('New task')
  await page.getByRole('dialog').waitFor()
  await yorv.press('Escape')
  await begin('Diagram')
  await page.locator('.excalidraw canvas').first().waitFor()
  await begin('Mind map')
  await page.locator('.tab.chosen', { hasText: 'Mind' }).waitFor()
  await begin('Voice record')
  await page.getByRole('region', { name: 'Voice recorder' }).or(page.getByRole('dialog')).first().waitFor()
  await yorv.press('Escape')
  await begin('Empty note')
  await page.locator('.cm-content').first().waitFor()

  await yorv.press('Control+j')
  await page.getByRole('button', { name: 'Quick actions' }).click()
  await page.getByRole('menuitem', { name: 'Reflect' }).click()
  const answer = page.getByLabel('Your reflection')
  await answer.fill('Rain on')
  await answer.fill('Rain on the harbour')
  await page.getByRole('radio', { name: 'good' }).click()
  await page.getByText('Want to write a sentence about it?').waitFor()
  await yorv.untilSessionHolds('"dashboardLens":"reflect"')
  await answer.fill('Rain on the harbour, at last')
  await yorv.quit()

  const text = await yorv.read(noteOf(today))
  expect(text.match(/Rain/g)).toHaveLength(1)
  expect(text).toMatch(/^---\nmood: 4\n[^]*\n## Reflections\n\n> .*\?\n\nRain on the harbour, at last\n$/)

  await yorv.launch()
  await expect.poll(() => yorv.page.getByLabel('Your reflection').inputValue()).toBe('Rain on the harbour, at last')
  await yorv.press('Control+j')
  await yorv.page.getByRole('region', { name: 'Create' }).waitFor()
})

test('in the planner widget a block is dragged to the next day', async () => {
  const monday = addDaysToDate(today, -((parseLocalDate(today).getDay() + 6) % 7))
  const [from, to] = [noteOf(monday), noteOf(addDaysToDate(monday, 1))]
  yorv = await Driver.start({
    notes: { [from]: '# Monday\n\n- 10:00-11:00 Row\n- 12:00-13:00 Rest\n', [to]: '# Tuesday\n' },
    settings: { 'planner.timeFormat': '24h' },
  })
  const { page } = yorv
  await yorv.press('Control+j')
  const block = page.getByRole('button', { name: 'Row, 10:00 - 11:00' })
  // The block may still move while the page is filling.
  await block.hover()
  const box = (await block.boundingBox())!
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await page.mouse.down()
  await page.mouse.move(x + box.width + 4, y, { steps: 5 })
  await page.mouse.up()
  await yorv.untilSaved(from, '# Monday\n\n- 12:00-13:00 Rest\n')
  expect(await yorv.read(to)).toContain('- 10:00-11:00 Row\n')
})
