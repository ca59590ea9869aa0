import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test.each([
  ['removed', 'Text'],
  ['disabled', 'Text'],
  ['hidden', 'Text'],
  ['inert', 'Text'],
  ['replaced', 'Next'],
  // What the user leaves on purpose stays left.
  ['left', null],
])('a field that is %s gives the focus to %s', async (way, next) => {
  await bench.show('core/focus/focus-trail.fixture.tsx')
  const { page } = bench
  const focused = () => page.evaluate(() => document.activeElement!.ariaLabel)
  await page.getByLabel('Text').click()
  await page.getByRole('button', { name: 'Open' }).click()
  await page.getByLabel(way).click()
  await page.keyboard.press('Enter')
  await expect.poll(focused).toBe(next)
})
