import { expect, test } from 'vitest'
import { fakeDesktop } from '#desktop/fake/index.ts'
import { createDeepLinkHandler } from './deep-links.ts'
import { createWindows } from './windows.ts'

const nothing = () => {}
let desktop: ReturnType<typeof fakeDesktop>
let sent: unknown[]
let isHung: boolean

function setUp() {
  desktop = fakeDesktop()
  sent = []
  isHung = false
  return createWindows({
    desktop,
    pages: {
      all: () => desktop.windows.map(({ id }) => ({ windowId: id, send: (...event: unknown[]) => sent.push(event) })),
    } as never,
    hungWindow: { wasHung: () => isHung, set: (hung) => void (isHung = hung) },
    isQuitting: () => false,
    mainWindowClosed: () => 'hide',
    reports: { setCrashWindowState: nothing, reportDesktopError: nothing },
    onFocus: nothing,
    logLaunch: nothing,
    attachLaunchLog: nothing,
  })
}

test('a link that starts the program opens one window, and waits for its page', () => {
  const windows = setUp()
  createDeepLinkHandler({ windows, handleAcquisitionHandoff: nothing })('yorv://confirm?session=abc.DEF-1')
  windows.createMainWindow()
  expect([desktop.windows.length, sent]).toEqual([1, []])
  windows.markMainReady()
  expect(sent).toEqual([['yorv-deep-link', { type: 'confirm', sessionToken: 'abc.DEF-1' }]])
  for (const window of desktop.windows) window.destroy()
})

test('a window that never answers again is remembered, and a slow one is not', () => {
  setUp().createMainWindow()
  const window = desktop.windows[0]!
  const after = (event: 'unresponsive' | 'responsive' | 'finished-loading') => {
    if (event === 'finished-loading') window.emit(event, '/')
    else window.emit(event)
    return isHung
  }
  expect([after('unresponsive'), after('responsive'), after('unresponsive'), after('finished-loading')]).toEqual([
    true,
    false,
    true,
    false,
  ])
  window.crash()
  expect(isHung).toBe(true)
  window.destroy()
})
