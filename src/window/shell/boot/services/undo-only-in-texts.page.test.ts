import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('the keys for undo and redo change a text only while a text has the focus', async () => {
  await bench.show('shell/boot/services/undo-only-in-texts.fixture.tsx')
  const { page } = bench
  const note = page.getByLabel('Note')
  const others = [page.getByLabel('Task'), page.getByRole('button', { name: 'Card' })]
  await note.click()
  await page.keyboard.type('Oak')
  for (const other of others) {
    await other.click()
    await page.keyboard.press('Control+z')
    expect(await note.inputValue()).toBe('Oak')
  }
  await note.click()
  await page.keyboard.press('Control+z')
  await expect.poll(() => note.inputValue()).not.toBe('Oak')
  const undone = await note.inputValue()
  for (const other of others) {
    await other.click()
    await page.keyboard.press('Control+Shift+z')
    expect(await note.inputValue()).toBe(undone)
  }
})
