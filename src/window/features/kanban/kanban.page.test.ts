import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

const card = (text: string, column: number, position: number) => ({
  id: text,
  text,
  column,
  position,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
})
const columns = ['Todo', 'In Progress', 'Done']

/** What stands on the screen, and in the file. */
async function showBoard(tasks: object[], answers = {}, settings = {}) {
  const json = JSON.stringify({ version: 1, name: 'Plan', color: 'teal', columns, tasks }, null, 2)
  const { files, bridge } = await bench.show('features/kanban/open-board.fixture.tsx', {
    props: { path: '/vault/_kanban/Plan.md' },
    notes: { '_kanban/Plan.md': `# Plan\n\n\`\`\`yorv-kanban\n${json}\n\`\`\`\n` },
    answers,
    settings,
  })
  const lanes = bench.page.locator('section')
  await lanes.first().waitFor()
  const shown = () =>
    lanes.evaluateAll((all) =>
      all.map((lane) => [...lane.querySelectorAll('li > [title]')].map((text) => text.textContent)),
    )
  const stored = () => {
    const [, data] = /```yorv-kanban\n(.*)\n```/s.exec(files.get('/vault/_kanban/Plan.md')!)!
    const cards = (JSON.parse(data!).tasks as ReturnType<typeof card>[]).sort((a, b) => a.position - b.position)
    return columns.map((_, column) => cards.filter((one) => one.column === column).map(({ text }) => text))
  }
  const untilBoth = async (expected: string[][]) => {
    await expect.poll(shown).toEqual(expected)
    await expect.poll(stored).toEqual(expected)
    // A card that is still on its way to its place holds up the next one.
    await bench.page.waitForFunction(() => !document.querySelector('[data-dnd-dragging], [data-dnd-overlay] > *'))
    // The toolkit lets go of it in a task of its own.
    await bench.page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  }
  const file = () => files.get('/vault/_kanban/Plan.md')
  return { bridge, files, untilBoth, shown, stored, file, lane: (index: number) => lanes.nth(index) }
}

test('cards are written one after the other, and moved by mouse, keys and buttons', async () => {
  const { untilBoth, lane } = await showBoard([card('a', 0, 0), card('b', 0, 1), card('c', 1, 7)])
  const { page } = bench
  await lane(0).getByRole('button', { name: 'Add task' }).click()
  await page.keyboard.type('d')
  await page.keyboard.press('Enter')
  // Again, while its field is open.
  await lane(0).getByRole('button', { name: 'Add task' }).click()
  await page.keyboard.type('e')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await lane(0).getByRole('button', { name: 'Add task to' }).and(page.locator(':focus')).waitFor()
  await untilBoth([['a', 'b', 'd', 'e'], ['c'], []])
  expect(await accessibilityFaults(page)).toEqual([])

  const drag = async (text: string, to: { x: number; y: number }) => {
    const from = (await page.locator(`li > [title]`, { hasText: text }).boundingBox())!
    await page.mouse.move(from.x + 30, from.y + 10)
    await page.mouse.down()
    await page.mouse.move(to.x, to.y, { steps: 8 })
    await page.locator('[data-dnd-overlay]', { hasText: text }).waitFor()
  }
  // To the empty part of a column: the end.
  const done = (await lane(2).boundingBox())!
  await drag('b', { x: done.x + 60, y: done.y + 200 })
  await lane(2).getByText('Drop here').waitFor()
  await page.mouse.up()
  await untilBoth([['a', 'd', 'e'], ['c'], ['b']])
  // Above the card under the pointer.
  const c = (await lane(1).locator('li').boundingBox())!
  await drag('e', { x: c.x + 60, y: c.y + 8 })
  await expect.poll(() => lane(1).locator('.number').textContent()).toBe('2')
  await page.mouse.up()
  await untilBoth([['a', 'd'], ['e', 'c'], ['b']])

  const a = page.locator('li > [title]', { hasText: 'a' })
  await a.focus()
  await page.keyboard.press('Space')
  await page.getByRole('status').getByText('a: 1, 1').waitFor()
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => lane(0).locator('li').last().textContent()).toBe('a')
  await page.keyboard.press('Space')
  await untilBoth([['d', 'a'], ['e', 'c'], ['b']])

  await page.keyboard.press('Tab')
  await lane(0).locator('li').last().getByRole('button', { name: 'Move right' }).press('Enter')
  // The card keeps its id and the focus.
  await untilBoth([['d'], ['e', 'c', 'a'], ['b']])
  await page.getByRole('status').getByText('a: 2, 3').waitFor()
  // A second Enter right after the first would count as held.
  for (const key of ['Shift+Tab', 'Tab']) await page.keyboard.press(key)
  await page.keyboard.press('Enter')
  await untilBoth([['d'], ['e', 'c'], ['b', 'a']])

  // The card below moves up under the pointer.
  await lane(1).locator('li').first().getByRole('button', { name: 'Delete task' }).dblclick({ delay: 50 })
  await untilBoth([['d'], ['c'], ['b', 'a']])
})

test('a deleted card comes back to its place', async () => {
  const { untilBoth, lane } = await showBoard([card('a', 0, 0), card('b', 0, 4), card('c', 0, 9)])
  const { page } = bench
  await lane(0).locator('li').nth(1).getByRole('button', { name: 'Delete task' }).press('Enter')
  await untilBoth([['a', 'c'], [], []])
  await page.getByRole('button', { name: 'Undo' }).click()
  await untilBoth([['a', 'b', 'c'], [], []])
})

test.each([
  [true, 'It will be moved to Trash.'],
  [false, 'This cannot be undone.'],
])('with the trash set to %s, a board is deleted after the question "%s"', async (hasTrash, question) => {
  const { files } = await showBoard([], {}, { 'files.trashInsteadOfDelete': hasTrash })
  await bench.page.getByRole('button', { name: 'Delete board' }).click()
  await bench.page.getByRole('alertdialog').getByText(question).waitFor()
  await bench.page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.poll(() => files.has('/vault/_kanban/Plan.md')).toBe(false)
})

test('Ctrl+Z takes back deletions and moves one by one, and leaves what others have changed since', async () => {
  const { untilBoth, files, lane } = await showBoard([
    card('a', 0, 0),
    card('b', 0, 1),
    card('c', 0, 2),
    card('d', 1, 0),
  ])
  const { page } = bench
  const press = async (name: string) => {
    // A second Enter right after the first would count as held.
    await page.keyboard.press('ArrowDown')
    await page.getByRole('button', { name, exact: true }).press('Enter')
  }
  await press('Delete task: b')
  await untilBoth([['a', 'c'], ['d'], []])
  await press('Move right: a')
  await untilBoth([['c'], ['a', 'd'], []])
  await press('Move right: d')
  await untilBoth([['c'], ['a'], ['d']])
  await press('Delete task: c')
  await untilBoth([[], ['a'], ['d']])
  // Somebody has taken this card on, so its move is not the last step any more.
  const [[path, text]] = [...files].filter(([name]) => name.endsWith('Plan.md')) as [[string, string]]
  files.set(path, text.replace(/("text": "d",\s+"column": )2/, '$10').replace('"Plan"', '"Voyage"'))
  // Each field takes back its own words.
  await lane(0).getByRole('button', { name: 'Add task' }).click()
  await page.keyboard.type('x')
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+z')
  await untilBoth([['c', 'd'], ['a'], []])
  await page.locator(':focus', { hasText: 'c' }).waitFor()
  await page.keyboard.press('Control+z')
  await untilBoth([['a', 'c', 'd'], [], []])
  await page.keyboard.press('Control+z')
  await untilBoth([['a', 'b', 'c', 'd'], [], []])
  await page.getByRole('heading', { name: 'Voyage' }).waitFor()

  await lane(1).getByRole('button', { name: 'Add task' }).click()
  await page.keyboard.type('e')
  await page.keyboard.press('Enter')
  await untilBoth([['a', 'b', 'c', 'd'], ['e'], []])
  await lane(0).getByRole('button', { name: 'a', exact: true }).click()
  await page.keyboard.press('End')
  await page.keyboard.type(' to z')
  await page.keyboard.press('Enter')
  await untilBoth([['a to z', 'b', 'c', 'd'], ['e'], []])
  await page.locator('body').press('Control+z')
  await untilBoth([['a', 'b', 'c', 'd'], ['e'], []])
  await page.keyboard.press('Control+z')
  await untilBoth([['a', 'b', 'c', 'd'], [], []])
  await page.keyboard.press('Control+y')
  await untilBoth([['a', 'b', 'c', 'd'], ['e'], []])
  await page.keyboard.press('Control+Shift+z')
  await untilBoth([['a to z', 'b', 'c', 'd'], ['e'], []])
})

test('what is still being typed when the board is left is kept, unless it was cancelled', async () => {
  const { stored, lane, file } = await showBoard([card('a', 0, 0), card('b', 1, 0)])
  const { page } = bench
  await lane(0).getByRole('button', { name: 'a', exact: true }).click()
  await page.keyboard.type(' to z')
  await lane(1).getByRole('button', { name: 'b', exact: true }).click()
  await page.keyboard.type(' or not')
  await page.keyboard.press('Escape')
  await lane(2).getByRole('button', { name: 'Add task' }).click()
  await page.keyboard.type('half a thought')
  await page.getByRole('heading').getByRole('button').click()
  await page.keyboard.type('Voyage')
  await page.getByRole('button', { name: 'Back to boards' }).click()
  await expect.poll(stored).toEqual([['a to z'], ['b'], ['half a thought']])
  await expect.poll(file).toContain('"name": "Voyage"')
})

test('keys that end the name of a board or column lead back to it, and a click stays where it is', async () => {
  const { shown, lane, file } = await showBoard([card('a', 0, 0), card('b', 1, 0)])
  const { page } = bench
  const focused = page.locator(':focus')
  await page.getByRole('button', { name: 'Delete task: a' }).focus()
  for (const [old, next] of [
    ['Plan', 'Voyage'],
    ['Todo', 'Ideas'],
    ['In Progress', 'Under way'],
  ] as const) {
    const name = page.getByRole('button', { name: old, exact: true })
    await name.click()
    await page.keyboard.type(next)
    await page.keyboard.press('Enter')
    await expect.poll(() => focused.textContent()).toBe(next)
    await expect.poll(file).toContain(next)
  }
  await lane(2).getByRole('button', { name: 'Done', exact: true }).click()
  await page.keyboard.type('Ended')
  await lane(1).getByRole('button', { name: 'Add task to' }).click()
  await page.keyboard.type('c')
  await page.keyboard.press('Enter')
  await expect.poll(shown).toEqual([['a'], ['b', 'c'], []])
  await expect.poll(file).toContain('Ended')
})

test('a look at another window leaves the cursor and what was typed where they were', async () => {
  const { stored, file, lane } = await showBoard([card('Call the pair', 0, 0)])
  const { page } = bench
  // This is what the browser reports when the user goes to another window and back.
  const lookAway = () =>
    page.locator(':focus').evaluate((field) => {
      for (const name of ['focusout', 'focusin']) field.dispatchEvent(new FocusEvent(name, { bubbles: true }))
    })
  await page.getByRole('button', { name: 'Plan', exact: true }).click()
  await page.keyboard.type('Voy')
  await lookAway()
  await page.keyboard.type('age')
  await page.keyboard.press('Enter')
  await expect.poll(file).toContain('"name": "Voyage"')
  await lane(0).getByRole('button', { name: 'Call the pair', exact: true }).click()
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.type('nte')
  await lookAway()
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Enter')
  await expect.poll(stored).toEqual([['Call the paintr'], [], []])
})

test('a card goes back when the disk fails, and can be moved once it works again', async () => {
  const { bridge, shown, untilBoth } = await showBoard([card('a', 0, 0)])
  const { page } = bench
  const working = { ...bridge }
  const fail = () => Promise.reject(new Error('EIO: i/o error, read'))
  Object.assign(bridge, { readNoteText: fail, writeNoteText: fail, runtimeFsReadFile: fail })
  const move = () => page.getByRole('button', { name: 'Move right' }).press('Enter')
  await move()
  await page.getByText('The board could not be changed').waitFor()
  await expect.poll(shown).toEqual([['a'], [], []])
  Object.assign(bridge, working)
  await page.keyboard.press('ArrowDown')
  await move()
  await untilBoth([[], ['a'], []])
})

test('what could not be written is told, and comes back', async () => {
  const writeNoteText = () => Promise.reject(new Error('disk full'))
  const kept = new Map<string, string>()
  const drafts = {
    keepUnsavedText: async (path: string, text: string) => void kept.set(path, text),
    findUnsavedText: async (path: string) => kept.get(path) ?? null,
    forgetUnsavedText: async (path: string) => void kept.delete(path),
  }
  const { shown, lane } = await showBoard([card('a', 0, 0)], { ...drafts, writeNoteText })
  const { page } = bench
  await lane(0).getByRole('button', { name: 'Add task' }).click()
  await page.keyboard.type('Call the harbour')
  await page.keyboard.press('Enter')
  await page.getByText('disk full').waitFor()
  await expect.poll(() => page.getByPlaceholder('What needs to be done?').inputValue()).toBe('Call the harbour')
  await page.getByRole('button', { name: 'Delete task' }).press('Enter')
  await expect.poll(shown).toEqual([['a'], [], []])

  // The same works after the user has left the board.
  await page.getByRole('button', { name: 'Back to boards' }).click()
  await page.getByRole('button', { name: 'Open the board' }).click()
  const typed = () => bench.page.getByPlaceholder('What needs to be done?').inputValue()
  await expect.poll(typed).toBe('Call the harbour')

  // And after the end of the program.
  await expect.poll(() => [...kept.values()].join()).toContain('Call the harbour')
  const next = await showBoard([], drafts)
  await expect.poll(typed).toBe('Call the harbour')
  await bench.page.getByRole('button', { name: 'Add', exact: true }).click()
  await next.untilBoth([['Call the harbour'], [], []])
  await expect.poll(() => kept.size).toBe(0)
})
