import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('the keys go on when the note that they were to be written in is not there', async () => {
  await bench.show('editor/opened-notes.fixture.tsx', { props: { notes: ['Gone.md'], writes: true } })
  const { page } = bench
  await page.getByText("This note can't be read").waitFor()
  const reachByKey = async () => {
    await page.keyboard.press('Tab')
    return page.locator(':focus').count()
  }
  // Keys that are held end by themselves only after a long while.
  await expect.poll(reachByKey, { timeout: 5000 }).toBe(1)
})

test.each([
  ['# Monday\n\n## Tasks\n- [ ] Oars\n', '# Monday\n|\n## Tasks\n- [ ] Oars\n'],
  ['---\nmood: 4\n---\n# Monday\n\n---\nRain\n\nWind', '---\nmood: 4\n---\n# Monday\n\n---\nRain\n|\nWind'],
  ['# Monday\nRain\n', '# Monday\nRain\n|'],
  ['Rain', '|Rain'],
])('what is typed at once in %j breaks no heading', async (note, typed) => {
  // Each text is a note of its own: the cursor would go where it was in the last one.
  const name = `${note.length}.md`
  const props = { notes: [name], writes: true }
  const { files } = await bench.show('editor/opened-notes.fixture.tsx', { props, notes: { [name]: note } })
  await bench.page.locator('.cm-content:focus').waitFor()
  await bench.page.keyboard.type('|')
  await expect.poll(() => files.get(`/vault/${name}`)).toBe(typed)
})

test('a note that has opened as text stays text while tasks are written, and the next one shows them again', async () => {
  const { files } = await bench.show('editor/note-views.fixture.tsx', {
    props: { notes: ['New.md', 'Tasks.md'] },
    notes: { 'New.md': '', 'Tasks.md': '- [ ] Oars' },
  })
  const { page } = bench
  const view = (name: string) => page.getByRole('radio', { name })
  await view('Tasks').click()
  await page.locator('output').waitFor()
  await page.getByRole('button', { name: 'Go back' }).click()
  await page.locator('.cm-content:focus').waitFor()
  await page.keyboard.type('- [ ] Ro')
  await view('Tasks').waitFor()
  await page.keyboard.type('pe')
  await expect.poll(() => files.get('/vault/New.md')).toBe('- [ ] Rope')
  await page.getByRole('button', { name: 'Go forward' }).click()
  await page.locator('output').waitFor()
  await view('Editor view').click()
  await page.locator('.cm-content:focus').waitFor()
})

test('a drag, which ends without "mouseup", leaves nothing behind that keeps the next note from changing', async () => {
  const { files } = await bench.show('editor/opened-notes.fixture.tsx', {
    props: { notes: ['Tea.md', 'List.md'], writes: true },
    notes: { 'Tea.md': 'Tea', 'List.md': 'Milk, bread and butter' },
  })
  const { page } = bench
  await page.getByText('butter').hover()
  await page.mouse.down()
  // A click would move the pointer, which ends the press.
  await page.getByRole('button', { name: 'Go back' }).dispatchEvent('click')
  await page.locator('.cm-line', { hasText: 'Tea' }).waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => files.get('/vault/Tea.md')).toBe('\nTea')
  await page.mouse.up()
})
