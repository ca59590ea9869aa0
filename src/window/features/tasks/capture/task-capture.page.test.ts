import { expect, test, vi } from 'vitest'
import { parseTasksOfNote, taskExclusionOf } from '#shared/markdown/index.ts'
import { dateFromToday } from '#shared/paths/index.ts'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const PATH = '/vault/Plan.md'

test('the capture window follows the vault; tasks are selected by clicks and keys', async () => {
  const text = ['One', 'Two', 'Three', 'Four'].map((name) => `- [ ] ${name} 📅 ${dateFromToday(-1)}`).join('\n')
  const { index, files, send, bridge } = await bench.show('features/tasks/capture/task-quick-capture-window.tsx', {
    notes: { 'Plan.md': text },
  })
  const { page } = bench
  await page.getByText('Nothing on today. Capture something above.').waitFor()
  index.upsertNote({ path: PATH, title: 'Plan', created: 1, modified: 1 })
  index.ingestTaskLinesForNote(PATH, parseTasksOfNote(text, PATH, taskExclusionOf({})))
  send('onActionItemsChanged', { notePath: PATH })

  const title = (name: string) => page.getByRole('listitem').getByText(name, { exact: true })
  const bar = page.getByRole('toolbar', { name: 'Selected tasks' })
  await title('One').click({ modifiers: ['Shift'] })
  await title('Three').click({ modifiers: ['Shift'] })
  await bar.getByText('3 selected').waitFor()
  await title('Two').click()
  await bar.getByText('2 selected').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.press('Escape')
  await bar.waitFor({ state: 'detached' })

  // What could not be changed stays selected, to be tried again.
  await title('Four').click({ modifiers: ['Control'] })
  files.delete(PATH)
  const reading = vi.spyOn(bridge, 'readNoteText')
  await bar.getByRole('button', { name: 'done' }).click()
  await expect.poll(() => reading.mock.settledResults.length).toBeGreaterThan(0)
  files.set(PATH, text)
  await bar.getByText('1 selected').waitFor()
  await bar.getByRole('button', { name: 'delete' }).click()
  await bar.getByRole('button', { name: 'delete' }).click()
  await bar.waitFor({ state: 'detached' })
  expect(files.get(PATH)).toBe(text.slice(0, text.lastIndexOf('\n')))

  // In today's note, it would be for today.
  await page.getByPlaceholder('what needs doing?').fill('Learn to sail tomorrow')
  await page.getByRole('button', { name: 'Set due date' }).click()
  await page.getByRole('button', { name: 'Someday' }).click()
  await page.keyboard.press('Enter')
  await expect.poll(() => files.get('/vault/Task Inbox.md')).toBe('## Tasks\n- [ ] Learn to sail\n')
})

test.each(['modal', 'right-bar'])(
  'the %s shows tasks that nobody has loaded yet, and counts them all',
  async (place) => {
    await bench.show('features/tasks/capture/late-tasks.fixture.tsx', { props: { count: 39, place } })
    const overdue = bench.page.getByRole('region', { name: 'Overdue' })
    await overdue.getByText('39', { exact: true }).waitFor()
    await overdue.getByRole('button', { name: 'Select all' }).click()
    await bench.page.getByText('39 selected').waitFor()
  },
)

test('the detail of a task stays open when a change takes it out of the list', async () => {
  const text = [1, 2].map((line) => `- [ ] Task ${line} 📅 ${dateFromToday(-1)}`).join('\n')
  await bench.show('features/tasks/capture/late-tasks.fixture.tsx', {
    notes: { 'Plan.md': text },
    props: { count: 2, place: 'modal' },
  })
  const { page } = bench
  await page.getByText('Task 1', { exact: true }).click()
  const detail = page.getByRole('dialog', { name: 'Task', exact: true })
  await detail.getByLabel('Due', { exact: true }).fill(dateFromToday(3))
  await page.getByRole('region', { name: 'Overdue' }).getByText('1', { exact: true }).waitFor()
  expect(await detail.isVisible()).toBe(true)
})

test('what was typed while a task was being added is there again after the card was closed, and the next words stand apart', async () => {
  const { bridge } = await bench.show('features/tasks/capture/late-tasks.fixture.tsx', {
    props: { count: 1, place: 'modal' },
  })
  const { page } = bench
  const field = page.getByRole('textbox', { name: 'what needs doing?' })
  const reopened = async () => {
    await page.getByRole('button', { name: 'Close' }).click()
    await page.getByRole('button', { name: 'Open again' }).click()
    return field.inputValue()
  }
  /** Adds the task, and types on before that is done. */
  async function addAndType(task: string, more: string, isSaved: boolean) {
    const write = bridge.writeNoteText!
    let answer = () => {}
    const answered = new Promise<void>((resolve) => (answer = resolve))
    const writing = vi.spyOn(bridge, 'writeNoteText').mockImplementationOnce(async (...given) => {
      await answered
      if (isSaved) return write(...given)
      throw new Error('disk full')
    })
    await field.fill(task)
    await field.press('Enter')
    await expect.poll(() => writing.mock.calls.length).toBe(1)
    await field.fill(more)
    answer()
    writing.mockRestore()
  }
  await addAndType('Call Ada', 'Buy milk', false)
  await expect.poll(() => field.inputValue()).toBe('Call Ada Buy milk')
  expect(await reopened()).toBe('Call Ada Buy milk ')

  await addAndType('Call Ada', 'Buy milk', true)
  await expect.poll(reopened).toBe('Buy milk ')
})
