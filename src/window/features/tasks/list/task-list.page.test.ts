import { expect, test } from 'vitest'
import { parseTasksOfNote, taskExclusionOf } from '#shared/markdown/index.ts'
import { dateFromToday } from '#shared/paths/index.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const PATH = '/vault/Refit.md'

test('the keyboard stays in the list when a ticked task leaves it', async () => {
  const text = ['Buy rope', 'Oil the gate', 'Sweep'].map((task) => `- [ ] ${task} 📅 ${dateFromToday(0)}`).join('\n')
  const { index, files, send } = await bench.show('features/tasks/index-page/task-index.tsx', {
    notes: { 'Refit.md': text },
  })
  index.upsertNote({ path: PATH, title: 'Refit', created: 1, modified: 1 })
  const refresh = () => {
    index.ingestTaskLinesForNote(PATH, parseTasksOfNote(files.get(PATH)!, PATH, taskExclusionOf({})))
    send('onActionItemsChanged', { notePath: PATH })
  }
  refresh()
  const { page } = bench
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel)
  const tick = async (task: string) => {
    await expect.poll(focused).toBe(`Mark done: ${task}`)
    // A second Space right after the first would count as held.
    for (const key of ['Tab', 'Shift+Tab']) await page.keyboard.press(key)
    await page.keyboard.press('Space')
    await expect.poll(() => files.get(PATH)).toContain(`- [x] ${task}`)
    refresh()
    await page.getByText(task, { exact: true }).waitFor({ state: 'detached' })
  }
  await page.getByRole('checkbox', { name: 'Mark done: Oil the gate' }).waitFor()
  await page.getByRole('checkbox', { name: 'Mark done: Oil the gate' }).focus()
  await tick('Oil the gate')
  await tick('Sweep')
  await tick('Buy rope')
  await expect.poll(() => page.evaluate(() => document.activeElement?.matches('[data-task-input]'))).toBe(true)
})

test('what the keys after a tick reach does not depend on how fast they come', async () => {
  const reached: (string | null | undefined)[] = []
  for (const pause of [0, 1000]) {
    const { files, index, send } = await showOldTasks(['Buy rope', 'Oil the gate', 'Sweep'])
    const { page } = bench
    await page.getByRole('checkbox', { name: 'Mark done: Buy rope' }).focus()
    await page.clock.install()
    await page.clock.pauseAt(Date.now() + 60_000)
    // A hand that trembles presses twice.
    for (const key of ['Space', 'Space']) await page.keyboard.press(key)
    await expect.poll(() => files.get(PATH)).toContain('- [x] Buy rope')
    index.ingestTaskLinesForNote(PATH, parseTasksOfNote(files.get(PATH)!, PATH, taskExclusionOf({})))
    send('onActionItemsChanged', { notePath: PATH })
    await page.getByRole('tab', { name: 'All notes 2' }).waitFor()
    await page.clock.runFor(pause)
    for (const key of ['Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab']) await page.keyboard.press(key)
    reached.push(await page.evaluate(() => document.activeElement!.outerHTML))
    await page.clock.resume()
    expect(files.get(PATH)!.match(/\[x\]/g)).toHaveLength(1)
  }
  expect(reached[0]).toBe(reached[1])
})

test('tasks that are ticked one after the other stay in their places, so that each click ticks the one it is aimed at', async () => {
  const notes = { 'New.md': '- [ ] Sweep', 'Refit.md': '- [ ] Buy rope\n- [ ] Oil the gate\n- [ ] Pay Ada\n- [ ] Rest' }
  const { index, files, send } = await bench.show('features/tasks/list/recent-notes.fixture.tsx', {
    notes,
    props: { paths: ['/vault/New.md', PATH] },
  })
  function refresh(path: string) {
    index.upsertNote({ path, title: path, created: 1, modified: 1 })
    index.ingestTaskLinesForNote(path, parseTasksOfNote(files.get(path)!, path, taskExclusionOf({})))
    send('onActionItemsChanged', { notePath: path })
  }
  refresh('/vault/New.md')
  refresh(PATH)
  const { page } = bench
  await page.getByRole('tab', { name: 'All notes 5' }).click()
  const boxes = page.getByRole('checkbox', { name: 'Mark done' })
  await expect.poll(() => boxes.count()).toBe(5)
  const [, first, second, third] = await boxes.evaluateAll((all) =>
    all.map((box) => box.getBoundingClientRect()).map(({ x, y }) => [x + 5, y + 5] as const),
  )
  await page.clock.install()
  await page.clock.pauseAt(Date.now() + 60_000)
  for (const [x, y] of [first!, second!, third!]) {
    const before = files.get(PATH)
    await page.mouse.click(x, y)
    await expect.poll(() => files.get(PATH)).not.toBe(before)
    refresh(PATH)
    send('onNoteWritten', { path: PATH, version: '' })
    await page.clock.runFor(60_000)
  }
  // A mistake is taken back where it was made.
  await page.mouse.click(...second!)
  await page.clock.resume()
  await expect.poll(() => files.get(PATH)!.match(/(?<=\[ \] )\w+/g)).toEqual(['Oil', 'Rest'])
  refresh(PATH)
  await page.mouse.move(1, 1)
  await page.getByText('Pay Ada').waitFor({ state: 'detached' })
  const names = await page.locator('.task-row').getByTitle('Open task details').allInnerTexts()
  expect(names).toEqual(['Sweep', 'Oil the gate', 'Rest'])
})

/** The page of all tasks over one old note with overdue ones. */
async function showOldTasks(tasks = ['Buy rope', 'Oil the gate']) {
  const text = tasks.map((task) => `- [ ] ${task} 📅 ${dateFromToday(-1)}`).join('\n')
  const world = await bench.show('features/tasks/index-page/task-index.tsx', { notes: { 'Refit.md': text } })
  world.index.upsertNote({ path: PATH, title: 'Refit', created: 1, modified: 1 })
  world.index.ingestTaskLinesForNote(PATH, parseTasksOfNote(text, PATH, taskExclusionOf({})))
  world.send('onActionItemsChanged', { notePath: PATH })
  return world
}

test('a second click on a repeating task takes back the first, as its menu does after a third one', async () => {
  const { files } = await showOldTasks(['Buy rope 🔁 every week', 'Oil the gate'])
  const before = files.get(PATH)
  for (const name of ['Mark done', 'Reopen', 'Mark done']) {
    const written = files.get(PATH)
    await bench.page.getByRole('checkbox', { name: `${name}: Buy rope` }).click()
    await expect.poll(() => files.get(PATH)).not.toBe(written)
    if (name === 'Reopen') expect(files.get(PATH)).toBe(before)
  }
  expect(files.get(PATH)!.match(/Buy rope/g)).toHaveLength(2)
  await bench.page.getByRole('checkbox', { name: 'Reopen: Buy rope' }).click({ button: 'right' })
  await bench.page.getByRole('menuitemradio', { name: 'Todo' }).click()
  await expect.poll(() => files.get(PATH)).toBe(before)
  await expect.poll(() => bench.page.getByRole('checkbox', { name: 'Mark done: Buy rope' }).count()).toBe(1)
})

test('while a change still runs there is no second one, and what is selected meanwhile stays selected', async () => {
  const { bridge, files } = await showOldTasks()
  const { runtimeTaskMutation } = bridge
  let write = () => {}
  const isWritten = new Promise<void>((resolve) => (write = resolve))
  Object.assign(bridge, {
    runtimeTaskMutation: async (...request: Parameters<typeof runtimeTaskMutation>) => {
      await isWritten
      return runtimeTaskMutation(...request)
    },
  })
  const { page } = bench
  await page.getByRole('checkbox', { name: 'Add to selection: Buy rope' }).click()
  const bar = page.getByRole('toolbar', { name: 'Selected tasks' })
  await bar.getByRole('button', { name: 'mark cancelled' }).click()
  await page.getByRole('checkbox', { name: 'Add to selection: Oil the gate' }).click()
  await expect.poll(() => bar.getByRole('button', { name: 'delete' }).isDisabled()).toBe(true)
  write()
  await expect.poll(() => files.get(PATH)).toContain('- [-] Buy rope')
  await expect.poll(() => bar.getByRole('button', { name: 'delete' }).isEnabled()).toBe(true)
  expect(await bar.getByText('1 selected').count()).toBe(1)
})

test('the boxes select a range with Shift, as the rows do', async () => {
  await showOldTasks(['Buy rope', 'Oil the gate', 'Paint the shed', 'Sweep'])
  const box = (task: string) => bench.page.getByRole('checkbox', { name: `Add to selection: ${task}` })
  await box('Buy rope').click()
  await box('Paint the shed').click({ modifiers: ['Shift'] })
  await bench.page.getByText('3 selected').waitFor()
})
