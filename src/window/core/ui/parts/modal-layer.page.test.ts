import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('a double click that closes a dialog presses nothing below it', async () => {
  await bench.show('core/ui/parts/modal-layer.fixture.tsx')
  const { page } = bench
  await page.getByRole('button', { name: 'Yes' }).dblclick()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const below = page.getByRole('button', { name: 'presses' })
  expect(await below.textContent()).toBe('0 presses')
  await below.click()
  await page.getByText('1 presses').waitFor()
})

test('Escape closes a dialog whose pressed button was disabled', async () => {
  await bench.show('core/ui/parts/modal-layer.fixture.tsx')
  const { page } = bench
  await page.getByRole('button', { name: 'Try' }).click()
  await page.locator('button:disabled').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})
