import { expect, onTestFinished, test, vi } from 'vitest'
import { openLayers } from '#core/ui/parts/open-layers.ts'

test('a dialog that opens by itself waits until slides and other dialogs are closed', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('addEventListener', () => {})
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const { whenNobodyTypes } = await import('./when-nobody-types.ts')
  const opened = vi.fn()
  openLayers.push({ element: {} as HTMLElement, giveWay() {} })
  void whenNobodyTypes().then(opened)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(opened).not.toHaveBeenCalled()
  openLayers.pop()
  await vi.advanceTimersByTimeAsync(6000)
  expect(opened).toHaveBeenCalled()
})
