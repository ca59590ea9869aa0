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
  await page.getByRole('dialog', { name: 'Settings' }).waitFor()
  expect([await hints.count(), await yorv.read('Plan.md')]).toEqual([0, 'one\n'])
})
