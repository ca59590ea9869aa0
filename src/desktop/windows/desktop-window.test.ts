import { expect, onTestFinished, test, vi } from 'vitest'
import { createDesktopWindow } from './desktop-window.ts'
import { createPlainFrame } from './frame.ts'
import type { Page } from './page.ts'

test('a hung page is said to answer when it goes on, and not when it is closed', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const options = { path: '/', width: 800, height: 600 }
  let goOn = () => {}
  let fail = () => {}
  const page = {
    crashed: false,
    evaluate: () =>
      new Promise<void>((resolve, reject) => {
        goOn = resolve
        fail = () => reject(new Error('The page is gone'))
      }),
  } as unknown as Page
  const { window, claim, setPage } = createDesktopWindow({
    id: 'one',
    options,
    createFrame: () => createPlainFrame(options, vi.fn(), vi.fn()),
    closePage: () => fail(),
    dragOut: async () => false,
  })
  const told: string[] = []
  for (const event of ['unresponsive', 'responsive'] as const) window.on(event, () => told.push(event))
  claim()
  setPage(page)
  window.show()

  await vi.advanceTimersByTimeAsync(15_000)
  expect(told).toEqual(['unresponsive'])
  goOn()
  await vi.advanceTimersByTimeAsync(15_000)
  expect(told).toEqual(['unresponsive', 'responsive', 'unresponsive'])
  window.destroy()
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toEqual(['unresponsive', 'responsive', 'unresponsive'])
})
