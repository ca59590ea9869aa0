import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('a template that was not saved is still there, and an error goes with its cause', async () => {
  const { files } = await bench.show('features/templates/templates-modal.tsx', {
    notes: { 'Templates - Yorv/Trip.md': 'Pack\n' },
  })
  const { page } = bench
  const create = page.getByRole('button', { name: 'Create Custom' })
  const name = page.getByLabel('Template Name')
  const content = page.getByLabel('Template Content')
  await create.click()
  await name.fill('Trip')
  await content.fill('Long words')
  await page.keyboard.press('Escape')
  await create.click()
  expect([await name.inputValue(), await content.inputValue()]).toEqual(['Trip', 'Long words'])

  await page.getByRole('button', { name: 'Save Template' }).click()
  await page.getByRole('alert').getByText('already exists').waitFor()
  await name.press('End')
  await page.keyboard.type('s')
  await page.getByRole('alert').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Save Template' }).click()
  await expect.poll(() => files.get('/vault/Templates - Yorv/Trips.md')).toBe('Long words')
  await page.getByRole('button', { name: 'New' }).click()
  expect(await name.inputValue()).toBe('')
})
