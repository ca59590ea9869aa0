import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

test('typing the letters on a button presses it', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': 'one\n' }, settings: { 'editor.linkHints': true } })
  const { page } = yorv
  await yorv.openNote('Plan', 'one')
  const hints = page.locator('[data-link-hints-overlay] kbd')

  await page.keyboard.press('Control+.')
  await hints.first().waitFor()
  expect(await hints.count()).toBeGreaterThan(3)
  await page.keyboard.press('q')
  await hints.first().waitFor({ state: 'detached' })

  await page.keyboard.press('Control+.')
  await hints.first().waitFor()
  const button = (await page.getByRole('button', { name: 'Settings' }).boundingBox())!
  const label = await hints.evaluateAll(
    (all, { x, y }) =>
      (all as HTMLElement[]).find(
        (hint) => Math.abs(hint.offsetLeft + 6 - x) < 2 && Math.abs(hint.offsetTop + 6 - y) < 2,
      )?.textContent,
    button,
  )
  await page.keyboard.type(label!.toLowerCase())
  const dialog = page.getByRole('dialog', { name: 'Settings' })
  await dialog.waitFor()
  expect([await hints.count(), await yorv.read('Plan.md')]).toEqual([0, 'one\n'])

  // What lies behind the dialog can't be pressed, except for the window's own buttons.
  await page.keyboard.press('Control+.')
  await hints.first().waitFor()
  const { x, width } = (await dialog.boundingBox())!
  const places = await hints.evaluateAll((all) => (all as HTMLElement[]).map(({ offsetLeft }) => offsetLeft))
  expect(places.filter((left) => left < x - 6 || left > x + width)).toHaveLength(
    await page.locator('.window-buttons button').count(),
  )
})
