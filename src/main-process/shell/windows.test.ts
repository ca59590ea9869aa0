import { expect, test } from 'vitest'
import { fakeDesktop } from '#desktop/fake/index.ts'
import { createDeepLinkHandler } from './deep-links.ts'
import { createWindows } from './windows.ts'

test('a link that starts the program opens one window, and waits for its page', () => {
  const desktop = fakeDesktop()
  const sent: unknown[] = []
  const nothing = () => {}
  const windows = createWindows({
    desktop,
    pages: {
      all: () => desktop.windows.map(({ id }) => ({ windowId: id, send: (...event: unknown[]) => sent.push(event) })),
    } as never,
    isQuitting: () => false,
    mainWindowClosed: () => 'hide',
    reports: { setCrashWindowState: nothing, reportDesktopError: nothing },
    onFocus: nothing,
    logLaunch: nothing,
    attachLaunchLog: nothing,
  })
  createDeepLinkHandler({ windows, handleAcquisitionHandoff: nothing })('yorv://confirm?session=abc.DEF-1')
  windows.createMainWindow()
  expect([desktop.windows.length, sent]).toEqual([1, []])
  windows.markMainReady()
  expect(sent).toEqual([['yorv-deep-link', { type: 'confirm', sessionToken: 'abc.DEF-1' }]])
  for (const window of desktop.windows) window.destroy()
})
