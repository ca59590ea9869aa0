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
    await page.keyboard.press('Space')
    await expect.poll(() => files.get(PATH)).toContain(`- [x] ${task}`)
    refresh()
    await page.getByRole('checkbox', { name: task }).waitFor({ state: 'detached' })
  }
  await page.getByRole('checkbox', { name: 'Mark done: Oil the gate' }).waitFor()
  await page.getByRole('checkbox', { name: 'Mark done: Oil the gate' }).focus()
  await tick('Oil the gate')
  await tick('Sweep')
  await tick('Buy rope')
  await expect.poll(() => page.evaluate(() => document.activeElement?.matches('[data-task-input]'))).toBe(true)
})
