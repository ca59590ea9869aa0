import { expect, test, vi } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('what is chosen before the window says that it is shown stays chosen', async () => {
  const { send } = await bench.show('features/capture/overlay-window.fixture.tsx')
  const { page } = bench
  const append = page.getByRole('radio', { name: 'Append' })
  await append.click()
  send('onQuickCaptureShown')
  await page.getByRole('status').getByText('1').waitFor()
  expect(await append.isChecked()).toBe(true)
})

test('text that was closed with Escape comes back, and gives way to the next thought', async () => {
  await bench.show('features/capture/overlay-window.fixture.tsx', { answers: { quickCaptureHide: async () => true } })
  const { page } = bench
  const text = page.getByRole('textbox', { name: 'Text' })
  await text.click()
  for (const thought of ['buy milk', 'call Ann', '']) {
    await page.keyboard.type(thought)
    const before = await text.elementHandle()
    await page.keyboard.press('Escape')
    await expect.poll(() => before!.evaluate((element) => element.isConnected)).toBe(false)
  }
  const lines = () => text.locator('.cm-line').allTextContents()
  expect(await lines()).toEqual(['call Ann'])
  await page.keyboard.type('rest')
  expect(await lines()).toEqual(['rest'])
  await page.keyboard.press('Control+z')
  expect(await lines()).toEqual(['call Ann'])
  await page.keyboard.press('End')
  await page.keyboard.type(' now')
  expect(await lines()).toEqual(['call Ann now'])
})

test('text that was not saved is there again after a crash, and gone once it is saved', async () => {
  const kept = new Map<string, string>()
  const answers = {
    keepUnsavedText: async (path: string, text: string) => void kept.set(path, text),
    findUnsavedText: async (path: string) => kept.get(path) ?? null,
    forgetUnsavedText: async (path: string) => void kept.delete(path),
    quickCaptureHide: async () => true as const,
    broadcastInboxCapturesChanged: async () => {},
  }
  const { page } = bench
  const text = page.getByRole('textbox', { name: 'Text' })
  await bench.show('features/capture/overlay-window.fixture.tsx', { answers })
  await text.click()
  await page.keyboard.type('buy milk')
  await expect.poll(() => [...kept.values()]).toEqual(['buy milk'])
  const { bridge } = await bench.show('features/capture/overlay-window.fixture.tsx', { answers })
  const writing = vi.spyOn(bridge, 'writeNoteText')
  await expect.poll(() => text.locator('.cm-line').allTextContents()).toEqual(['buy milk', ''])
  await text.press('Control+Enter')
  await expect.poll(() => kept.size).toBe(0)
  expect(writing).toHaveBeenCalledOnce()
})

test('Tab leaves the text, but indents a list, which F6 leaves', async () => {
  await bench.show('features/capture/overlay-window.fixture.tsx')
  const { page } = bench
  const text = page.getByRole('textbox', { name: 'Text' })
  const button = page.getByRole('button', { name: 'Capture' })
  const hasFocus = (part: typeof text) =>
    expect.poll(() => part.evaluate((one) => one === document.activeElement)).toBe(true)
  await text.click()
  await page.keyboard.type('milk')
  await page.keyboard.press('Tab')
  await hasFocus(button)
  await page.keyboard.press('Shift+Tab')
  await hasFocus(text)
  await page.keyboard.press('Control+a')
  await page.keyboard.type('- milk')
  await page.keyboard.press('Tab')
  await hasFocus(text)
  expect(await text.locator('.cm-line').textContent()).toMatch(/^\s+•milk$/)
  await page.keyboard.press('F6')
  await hasFocus(button)
})

test('a thought leaves the field at once, and comes back before the next one if it can not be saved', async () => {
  const show = vi.fn(async () => true as const)
  const { bridge } = await bench.show('features/capture/overlay-window.fixture.tsx', {
    answers: { quickCaptureHide: async () => true, showQuickCapture: show },
  })
  const { page } = bench
  let refuse = () => {}
  const disk = new Promise<never>((_, reject) => (refuse = () => reject(new Error('No space left'))))
  const writing = vi.spyOn(bridge, 'writeNoteText').mockImplementation(() => disk)
  const text = page.getByRole('textbox', { name: 'Text' })
  await text.click()
  await page.keyboard.type('buy milk')
  await page.keyboard.press('Control+Enter')
  await page.keyboard.type('call Ann')
  await expect.poll(() => writing.mock.calls.length).toBe(1)
  expect(await text.textContent()).toBe('call Ann')
  refuse()
  await page.getByRole('alert').getByText('No space left').waitFor()
  expect(await text.locator('.cm-line').allTextContents()).toEqual(['buy milk', 'call Ann', ''])
  await expect.poll(() => show.mock.calls.length).toBe(1)
})
