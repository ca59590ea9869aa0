import { afterEach, expect, test } from 'vitest'
import { localDateKey } from '../src/shared/paths/date-keys.ts'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

test('tasks are ticked and added beside the open note, and stand in their notes', async () => {
  const today = localDateKey(new Date())
  yorv = await Driver.start({ notes: { 'Plan.md': `- [ ] Call the harbour 📅 ${today}\n`, 'Boat.md': '# Boat\n' } })
  const { page } = yorv
  await page.getByRole('button', { name: 'Open Tasks' }).click()
  const tasks = page.getByRole('complementary', { name: 'Right bar' }).getByRole('listitem')
  const task = tasks.filter({ hasText: 'Call the harbour' })
  await task.getByRole('checkbox', { name: 'Mark done' }).click()
  await yorv.until('the tick in the note', async () =>
    (await yorv.read('Plan.md')).startsWith('- [x] Call the harbour'),
  )
  // Ticked tasks keep their places until the pointer has left the list.
  await page.mouse.move(0, 0)
  await task.waitFor({ state: 'detached' })
  await yorv.openNote('Boat', 'Boat')
  await page.getByRole('tab', { name: 'This note' }).click()
  await page.getByRole('button', { name: 'Close Right Bar' }).click()
  await page.getByRole('button', { name: 'Open Tasks' }).click()
  await yorv.type('Mend the sail')
  await page.keyboard.press('Enter')
  await yorv.until('the new task', async () => (await yorv.read('Boat.md')).includes('- [ ] Mend the sail'))
  await tasks.filter({ hasText: 'Mend the sail' }).waitFor()

  // What is half typed for one note isn't meant for the next.
  await page.getByPlaceholder('Add to Boat').fill('Paint the')
  await yorv.openNote('Plan', 'Call the harbour')
  await expect.poll(() => page.getByPlaceholder('Add to Plan').inputValue()).toBe('')
  await yorv.openNote('Boat', 'Boat')
  await expect.poll(() => page.getByPlaceholder('Add to Boat').inputValue()).toBe('Paint the ')
})

test('what is typed after a click on a note stands in it, also while the panel that was opened before is still loading', async () => {
  yorv = await Driver.start({ notes: { 'Boat.md': 'larch\n' } })
  let load = () => {}
  const isLoaded = new Promise<void>((resolve) => (load = resolve))
  await yorv.page.context().route(/right-bar-tasks-.*\.js/, (route) => isLoaded.then(() => route.fallback()))
  await yorv.page.getByRole('button', { name: 'Open Tasks' }).click()
  await yorv.row('Boat').click()
  await yorv.type('oak ')
  load()
  await yorv.untilSaved('Boat.md', 'oak larch\n')
})

test('a question without an assistant says what is missing and leads there', async () => {
  yorv = await Driver.start({ notes: { 'Plan.md': '# Plan\n' } })
  const { page } = yorv
  await page.getByRole('button', { name: 'Open Ask' }).click()
  await yorv.type('What is planned?')
  await page.keyboard.press('Enter')
  await page.getByText('Ask Brain needs AI setup.').waitFor()
  await page.getByRole('button', { name: 'Set up AI' }).click()
  await page.getByRole('dialog', { name: 'Settings' }).waitFor()

  // The conversation is kept, as that of any other day.
  await page.keyboard.press('Escape')
  // The dashboard has tabs of the same names.
  const tabs = page.getByRole('tablist', { name: 'Right bar' })
  await tabs.getByRole('tab', { name: 'Today' }).click()
  await tabs.getByRole('tab', { name: 'Ask', exact: true }).click()
  expect(await page.getByRole('log').getByText('What is planned?').innerText()).toBe('What is planned?')
})
