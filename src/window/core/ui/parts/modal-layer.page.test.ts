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

test.each<[string, [key: string, left: string[]][]]>([
  [
    'Escape closes the newest layer',
    [
      ['Escape', ['Card', 'Capture']],
      ['Escape', ['Card']],
      ['Escape', []],
    ],
  ],
  [
    'a shortcut closes all layers that give way, but none below a question',
    [
      ['F8', ['Card', 'Capture', 'Question']],
      ['Escape', ['Card', 'Capture']],
      ['F8', []],
    ],
  ],
])('%s', async (_what, steps) => {
  await bench.show('core/ui/parts/open-layers.fixture.tsx')
  const { page } = bench
  await page.getByRole('button', { name: 'Yes' }).waitFor()
  for (const [key, left] of steps) {
    await page.keyboard.press(key)
    const cards = page.locator('[aria-modal]:not(.leaving *)')
    await expect.poll(() => cards.evaluateAll((all) => all.map((card) => card.ariaLabel ?? 'Question'))).toEqual(left)
  }
})
