import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('with high contrast, everybody sees what is on and what is chosen', async () => {
  await bench.show('core/ui/theme/forced-colors.fixture.tsx')
  const { page } = bench
  await page.emulateMedia({ forcedColors: 'active', reducedMotion: 'reduce' })
  const parts = ['switch', 'checkbox', 'slider', 'radiogroup', 'option'] as const
  const look = async () => {
    const pictures: string[] = []
    for (const part of parts) pictures.push((await page.getByRole(part).screenshot()).toString('base64'))
    return pictures
  }
  const off = await look()
  await page.getByText('Change').click()
  const on = await look()
  expect(parts.filter((_, at) => on[at] === off[at])).toEqual([])
  await page.emulateMedia({ forcedColors: null, reducedMotion: null })
})
