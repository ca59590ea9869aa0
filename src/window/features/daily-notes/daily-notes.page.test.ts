import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('the calendar tells when days cannot be read or opened, and tries again', async () => {
  let isBroken = true
  const { files, bridge } = await bench.show('features/daily-notes/daily-note-calendar.tsx', {
    component: 'DailyNoteCalendar',
    props: { path: '/vault/Daily Notes - Yorv/2026-02-10.md' },
    notes: { 'Daily Notes - Yorv/2026-02-10.md': 'x', 'Daily Notes - Yorv/11-02-2026.md': 'y' },
  })
  const readdir = bridge.runtimeFsReaddir
  bridge.runtimeFsReaddir = (path) => (isBroken ? Promise.reject(new Error('no disk')) : readdir(path))
  const { page } = bench
  const trigger = page.getByRole('button', { name: 'Choose daily note date' })
  await trigger.click()
  await page.getByRole('alert').getByText('Could not load your daily notes.').waitFor()
  isBroken = false
  await page.getByRole('button', { name: 'Reload calendar' }).click()
  await page.getByText('1 day with notes this month').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  // Down a week twice, and into the next month.
  await page.locator('[data-date="2026-02-10"]:focus').waitFor()
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown']) await page.keyboard.press(key)
  await page.locator('[data-date="2026-03-03"]:focus').waitFor()
  const { writeNoteText } = bridge
  bridge.writeNoteText = () => Promise.reject(new Error('disk full'))
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('Could not open this daily note. Please try again.').waitFor()
  expect(files.size).toBe(2)
  bridge.writeNoteText = writeNoteText
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await expect.poll(() => trigger.evaluate((button) => button === document.activeElement)).toBe(true)
})
