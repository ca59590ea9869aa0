import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('what is chosen before the window says that it is shown stays chosen', async () => {
  const { send } = await bench.show('features/capture/overlay-window.fixture.tsx')
  const { page } = bench
  const append = page.getByRole('radio', { name: 'Append' })
  await append.click()
  send('onQuickCaptureShown')
  await page.getByRole('status').getByText('1').waitFor()
  expect(await append.isChecked()).toBe(true)
})
