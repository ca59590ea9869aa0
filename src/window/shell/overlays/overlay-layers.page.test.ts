import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('what lies over the workspace and fails is closed, and the workspace stays', async () => {
  await bench.show('shell/overlays/overlay-layers.fixture.tsx')
  const open = bench.page.getByRole('button', { name: 'Open' })
  expect(await bench.page.getByText('This could not be shown').count()).toBe(0)
  await open.click()
  await bench.page.getByText('This could not be shown').waitFor()
  expect(await open.isVisible()).toBe(true)
})
