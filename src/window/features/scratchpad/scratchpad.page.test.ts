import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('a jot is kept, appears in every window, and can become a note', async () => {
  const { index, files, send } = await bench.show('features/scratchpad/scratchpad.tsx')
  const { page } = bench
  const jotOf = (text: string) => page.getByRole('listitem').filter({ hasText: text })
  await page.getByRole('textbox', { name: 'Scratchpad' }).fill('Call the harbour')
  await page.keyboard.press('Enter')
  await jotOf('Call the harbour').waitFor()
  const stored = index.getDb().prepare('SELECT content FROM scratchpad_entries ORDER BY id')
  expect(stored.pluck().all()).toEqual(['Call the harbour'])
  // Another window adds one.
  index.getDb().exec("INSERT INTO scratchpad_entries (content, created_at) VALUES ('Buy rope', 2)")
  send('onScratchpadChanged')
  const jot = jotOf('Buy rope')
  await jot.hover()
  await jot.getByRole('button', { name: 'Promote to note' }).click()
  await jot.getByText('promoted').waitFor()
  expect([...files.values()]).toEqual([expect.stringContaining('Buy rope')])
  expect(await accessibilityFaults(page)).toEqual([])
})
