import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const books = {
  version: 1,
  id: 'books',
  name: 'Books',
  template: 'books',
  icon: 'book',
  folder: 'Collections/Books',
  fields: [
    { key: 'status', label: 'Status', type: 'choice', options: ['Want to read', 'Reading', 'Finished'], quick: true },
    { key: 'author', label: 'Author', type: 'text' },
  ],
  provider: 'openlibrary',
}
const book = (name: string, author: string) => ({ id: name, name, subtitle: author, values: { author } })

test('a title is looked up and becomes a note; one that is there can be opened', async () => {
  const world = await bench.show('features/collections/quick-add/quick-add.fixture.tsx', {
    notes: { '.yorv/collections/books.json': JSON.stringify(books) },
    answers: {
      collectionsLookup: async () => ({
        results: [book('Treasure Island', 'Robert Louis Stevenson'), book('The Coral Island', 'R. M. Ballantyne')],
      }),
    },
  })
  const { page } = bench
  const field = page.getByRole('combobox', { name: 'Search books by title or author' })
  await field.fill('island')
  await page.getByRole('option', { name: 'The Coral Island', selected: false }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('radio', { name: 'Reading' }).click()
  await field.press('ArrowDown')
  await field.press('Enter')
  await page.getByRole('listitem').getByText('The Coral Island').waitFor()
  expect(world.files.get('/vault/Collections/Books/The Coral Island.md')).toContain('status: Reading\nauthor: R. M.')

  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await field.fill('the coral island')
  await page.getByRole('option', { name: 'Add “the coral island”' }).click()
  await page.getByText('The Coral Island is already in Books.').waitFor()
  await page.getByRole('button', { name: 'Open it' }).click()
  await page.waitForFunction(() => document.title === 'The Coral Island')
})
