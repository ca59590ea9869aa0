import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('a double click counts once, except in a text and for steps', async () => {
  await bench.show('core/ui/parts/second-press.fixture.tsx')
  const { page } = bench
  const selected = () => page.evaluate(() => getSelection()!.toString().trim())

  await page.getByText('Create 0').dblclick()
  await page.getByText('Create 1').waitFor()
  await page.getByText('Next 0').click({ clickCount: 4 })
  await page.getByText('Next 4').waitFor()
  await page.getByText('Remove a').dblclick()
  expect(await page.getByRole('list').innerText()).toBe('Remove b\nRemove c')
  // A word that was marked in what has opened would be replaced by the next letter.
  await page.getByText('Open').click({ clickCount: 3 })
  await page.getByText('Note').waitFor()
  expect(await selected()).toBe('')
  await page.getByText('Word').dblclick()
  expect(await selected()).toBe('Word')
})
