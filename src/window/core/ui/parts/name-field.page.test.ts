import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('a half-typed name waits while another window is in front, and counts before the page closes', async () => {
  await bench.show('core/ui/parts/name-field.fixture.tsx')
  const { page } = bench
  await page.keyboard.type('Ro')
  // The browser sends these events when another window comes to the front and goes again.
  await page.getByRole('textbox', { name: 'Name' }).evaluate((field) => {
    for (const name of ['focusout', 'focusin']) field.dispatchEvent(new FocusEvent(name, { bubbles: true }))
  })
  await page.keyboard.type('ute')
  await page.evaluate(() => dispatchEvent(new CustomEvent('yorv-save', { detail: { wait() {} } })))
  await page.getByRole('heading', { name: 'Route', exact: true }).waitFor()
  await page.keyboard.type('Way')
  await page.keyboard.press('Enter')
  expect(await page.getByRole('heading').innerText()).toBe('Way')
})
