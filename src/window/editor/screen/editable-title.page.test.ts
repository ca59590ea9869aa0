import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('a name that could not be given stays in the field, and the user is told', async () => {
  await bench.show('editor/screen/editable-title.fixture.tsx')
  const { page } = bench
  await page.getByText('Plan').dblclick()
  const field = page.getByRole('textbox', { name: 'Name' })
  await field.fill('Route')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('could not be renamed').waitFor()
  expect([await field.inputValue(), await field.evaluate((input) => input === document.activeElement)]).toEqual([
    'Route',
    true,
  ])
  await page.keyboard.press('Escape')
  await page.getByText('Plan').waitFor()
})

test('a name that is still being written is given before the page goes', async () => {
  const answers = { findUnsavedText: async () => null, keepUnsavedText: async () => {} }
  await bench.show('editor/screen/editable-title.fixture.tsx', { answers })
  const { page } = bench
  await page.getByText('Plan').dblclick()
  await page.getByRole('textbox', { name: 'Name' }).fill('Route')
  await page.evaluate(async () => {
    const work: Promise<unknown>[] = []
    const wait = (one: Promise<unknown>) => work.push(one)
    dispatchEvent(new CustomEvent('yorv-save', { detail: { wait } }))
    await Promise.all(work)
  })
  await page.getByRole('alert').getByText('could not be renamed').waitFor()
})
