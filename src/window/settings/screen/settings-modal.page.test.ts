import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('numbers can be typed with wide digits, and change by steps', async () => {
  await bench.show('settings/screen/settings-modal.tsx', { props: { initialCategory: 'editor' } })
  const size = bench.page.getByRole('spinbutton', { name: 'Font Size' })
  const slider = bench.page.getByRole('slider', { name: 'Font Size' })
  await size.fill('１８')
  await size.press('Enter')
  expect([await size.inputValue(), await slider.inputValue()]).toEqual(['18', '18'])
  await size.press('ArrowUp')
  expect(await slider.inputValue()).toBe('19')
})

test('what is no number of a setting leaves the stored one', async () => {
  await bench.show('settings/screen/settings-modal.tsx', { props: { initialCategory: 'editor' } })
  const height = bench.page.getByRole('spinbutton', { name: 'Line Height' })
  for (const typed of ['2,5', '', '9', '1 000']) {
    await height.fill(typed)
    await height.press('Enter')
    expect(await height.inputValue()).toBe('2.5')
  }
  const delay = bench.page.getByRole('spinbutton', { name: 'Auto Save Delay' })
  for (const typed of ['2,500', '2,5', '2 500']) {
    await delay.fill(typed)
    await delay.press('Enter')
    expect(await delay.inputValue()).toBe('2500')
  }
})

test('Enter in the field of a stored key keeps it', async () => {
  const settings = { 'ai.gemini.apiKey': '__STORED__' }
  await bench.show('settings/screen/settings-modal.tsx', { props: { initialCategory: 'ai' }, settings })
  const key = bench.page.getByLabel('Gemini API Key')
  await key.click()
  await bench.page.getByRole('button', { name: 'Remove' }).waitFor()
  await key.press('Enter')
  await key.press('Tab')
  await bench.page.getByRole('button', { name: 'Remove' }).press('Tab')
  await expect.poll(() => key.inputValue()).toBe('__STORED__')
  await key.click()
  await bench.page.getByRole('button', { name: 'Remove' }).click()
  await bench.page.getByRole('button', { name: 'Remove' }).waitFor({ state: 'detached' })
  expect(await key.inputValue()).toBe('')
})

test.each([
  [700, 450],
  [800, 400],
])("the window's buttons don't cover the close button in a window of %i x %i", async (width, height) => {
  await bench.page.setViewportSize({ width, height })
  await bench.show('settings/screen/settings-modal.tsx')
  const close = await bench.page.getByRole('button', { name: 'Close' }).boundingBox()
  expect(close!.y).toBeGreaterThanOrEqual(32)
})
