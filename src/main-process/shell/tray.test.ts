import { expect, test, vi } from 'vitest'
import { fakeDesktop } from '#desktop/fake/index.ts'
import { createProgramTray } from './tray.ts'
import type { Windows } from './windows.ts'

test.each([
  ['shown', 0],
  ['minimised', 0],
  ['closed', 1],
])('the tray goes while the window is %s: the program ends %i times', async (state, ends) => {
  const desktop = fakeDesktop()
  const main = { isVisible: () => state === 'shown', isMinimized: () => state === 'minimised' }
  const windows = { getMainWindow: () => main } as Windows
  const quit = vi.fn()
  const tray = createProgramTray({ desktop, windows, quit, translate: (key) => key, icon: import.meta.filename })
  await tray.createTray()
  desktop.clickTray('tray.quitTray')
  expect([tray.getTray(), quit.mock.calls.length]).toEqual([null, ends])
})
