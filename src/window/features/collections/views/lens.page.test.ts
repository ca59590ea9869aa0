import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const lens = 'features/collections/views/lens.fixture.tsx'
const books = {
  version: 1,
  id: 'books',
  name: 'Books',
  icon: 'book',
  folder: 'Books',
  fields: [
    { key: 'status', label: 'Status', type: 'choice', options: ['Reading', 'Finished'] },
    { key: 'rating', label: 'Rating', type: 'rating', max: 5, halves: true },
    { key: 'author', label: 'Author', type: 'text' },
    { key: 'year', label: 'Year', type: 'number' },
    { key: 'genres', label: 'Genres', type: 'tags' },
    { key: 'owned', label: 'Owned', type: 'boolean' },
    { key: 'started', label: 'Started', type: 'date' },
  ],
  sections: ['Summary'],
}
const show = (entries: Record<string, string>) =>
  bench.show(lens, {
    notes: { '.yorv/collections/books.json': JSON.stringify(books), ...entries },
    props: { paths: Object.keys(entries).map((path) => `/vault/${path}`) },
  })
const noteOf = (...lines: string[]) => ['---', 'collection: Books', ...lines, '---', 'Words.', ''].join('\n')

test('the card of an entry saves what was changed, and nothing else', async () => {
  const { files } = await show({
    'Books/Emma.md': noteOf('rating: ★★★½', 'year: 1815', 'started: last summer', 'mine: [a,  b]'),
  })
  const { page } = bench
  const untilNoteIs = (...lines: string[]) =>
    expect.poll(() => files.get('/vault/Books/Emma.md')).toBe(noteOf(...lines))
  const mine = ['started: last summer', 'mine: [a,  b]']
  await page.getByRole('img', { name: '3.5 out of 5' }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Emma' }).click()
  await page.getByText('Couldn’t read “last summer”. A new value replaces it.').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  // Through all fields of the date, and out of it.
  await page.getByLabel('Started').focus()
  for (let stop = 0; stop < 5; stop++) await page.keyboard.press('Tab')
  const rating = page.getByRole('slider', { name: 'Rating' })
  await rating.press('ArrowRight')
  await rating.press('ArrowRight')
  await untilNoteIs('rating: 4.5', 'year: 1815', ...mine)
  // The first half of a star; once more, it is taken away.
  const fourth = rating.locator('> *').nth(3)
  await fourth.click({ position: { x: 4, y: 8 } })
  await untilNoteIs('rating: 3.5', 'year: 1815', ...mine)
  await fourth.click({ position: { x: 4, y: 8 } })
  await untilNoteIs('year: 1815', ...mine)

  // A double click asks, and does not answer itself.
  await page.getByRole('button', { name: 'Delete' }).dblclick()
  await page.getByRole('button', { name: 'Click again to delete' }).waitFor()
  await untilNoteIs('year: 1815', ...mine)

  await page.getByLabel('Year').fill('in 1816')
  await page.getByLabel('Genres').fill('#comedy, love ,')
  await page.getByLabel('Owned').check()
  await page.getByLabel('Author').fill('Jane Austen')
  // The field that is being written in is saved, too.
  await page.keyboard.press('Escape')
  await untilNoteIs('year: 1815', ...mine, 'genres: [comedy, love]', 'owned: true', 'author: Jane Austen')
  // What is no number stays in its field.
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await expect.poll(() => page.getByText('Not saved').count()).toBe(0)
  await page.getByRole('button', { name: 'Emma' }).click()
  await page.getByText('Not saved: this isn’t a number.').waitFor()
  const year = page.getByLabel('Year')
  expect(await year.inputValue()).toBe('in 1816')
  await year.fill('1816')
  await year.press('Enter')
  await untilNoteIs('year: 1816', ...mine, 'genres: [comedy, love]', 'owned: true', 'author: Jane Austen')
})

test('a shelf renders the covers in view, and keeps the place of the others', async () => {
  const names = Array.from({ length: 400 }, (_, at) => `Volume ${at}`)
  await show(Object.fromEntries(names.map((name) => [`Books/${name}.md`, noteOf('status: Reading')])))
  const { page } = bench
  const shelf = page.getByRole('list', { name: 'Books' })
  const covers = shelf.getByRole('button', { name: /Volume/ })
  await covers.first().waitFor()
  expect(await covers.count()).toBeLessThan(30)
  const { width, end } = await shelf.evaluate((list) => {
    const { scrollWidth } = list
    list.scrollLeft = scrollWidth
    return { width: scrollWidth, end: list.scrollLeft }
  })
  expect(end).toBeGreaterThan(400 * 128)
  await covers.filter({ hasText: 'Volume 399' }).waitFor()
  expect(await covers.count()).toBeLessThan(30)
  expect(await shelf.evaluate((list) => list.scrollWidth)).toBe(width)
})

test('a collection is created, renamed and deleted', async () => {
  const { files } = await bench.show(lens, { props: { paths: [] } })
  const { page } = bench
  const definition = '/vault/.yorv/collections/movies.json'
  await page.getByRole('heading', { name: 'Start a collection' }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Movies' }).click()
  await page.getByText('Search for a title and add your first movie.').waitFor()

  await page.getByRole('button', { name: 'New collection' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Movies' }).click()
  await page.getByRole('region', { name: 'Movies 2 shelf' }).waitFor()

  const openSettings = () => page.getByRole('button', { name: 'Movies settings' }).click()
  await openSettings()
  const name = page.getByRole('dialog').getByLabel('Name')
  await name.fill('Half a na')
  await name.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await openSettings()
  expect(await name.inputValue()).toBe('Movies')
  await name.fill('movies 2')
  await name.press('Enter')
  await page.getByText('You already have a collection called movies 2').waitFor()
  await expect.poll(() => name.inputValue()).toBe('Movies')
  await name.fill('Films')
  const prevents = page.getByRole('switch', { name: 'Prevent duplicates' })
  const shown = await prevents.evaluateHandle((element: HTMLInputElement) => {
    const states = [element.checked]
    const look = () => {
      if (element.checked !== states.at(-1)) states.push(element.checked)
      requestAnimationFrame(look)
    }
    look()
    return states
  })
  await prevents.click()
  await expect.poll(() => JSON.parse(files.get(definition)!)).toMatchObject({ name: 'Films', unique: false })
  // The name was still being saved.
  await expect.poll(() => shown.jsonValue()).toEqual([true, false])
  expect(await accessibilityFaults(page)).toEqual([])

  await page.getByRole('button', { name: 'Delete collection' }).dblclick()
  await page.getByText('Delete Films? Its 0 entries are notes in your vault.').waitFor()
  await page.getByRole('button', { name: 'Keep the notes' }).click()
  await page.getByRole('region', { name: 'Films shelf' }).waitFor({ state: 'detached' })
  expect(files.has(definition)).toBe(false)
})
