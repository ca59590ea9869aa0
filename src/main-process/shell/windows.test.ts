import { expect, test } from 'vitest'
import { fakeDesktop } from '#desktop/fake/index.ts'
import { createDeepLinkHandler } from './deep-links.ts'
import { registerWindowHandlers } from './window-channels.ts'
import { createWindows } from './windows.ts'

const nothing = () => {}
let desktop: ReturnType<typeof fakeDesktop>
let sent: unknown[]
/** The page of each window. */
let pages: { windowId: string; send(...event: unknown[]): void }[]
let isHung: boolean

function setUp() {
  desktop = fakeDesktop()
  sent = []
  pages = []
  isHung = false
  return createWindows({
    desktop,
    pages: { all: () => pages } as never,
    hungWindow: { wasHung: () => isHung, set: (hung) => void (isHung = hung) },
    isQuitting: () => false,
    mainWindowClosed: () => 'hide',
    reports: { setCrashWindowState: nothing, reportDesktopError: nothing },
    onFocus: nothing,
    logLaunch: nothing,
    attachLaunchLog: nothing,
  })
}

function loadPage() {
  const page = { windowId: desktop.windows[0]!.id, send: (...event: unknown[]) => void sent.push(event) }
  pages = [page]
  return page as never
}

test('a link that starts the program opens one window, and waits for its page, as for each new one', () => {
  const windows = setUp()
  createDeepLinkHandler({ windows, handleAcquisitionHandoff: nothing })('yorv://confirm?session=abc.DEF-1')
  windows.createMainWindow()
  expect([desktop.windows.length, sent]).toEqual([1, []])
  windows.markListening(loadPage())
  expect(sent.splice(0)).toEqual([['yorv-deep-link', { type: 'confirm', sessionToken: 'abc.DEF-1' }]])

  // The page also reports this when it only changes its address.
  desktop.windows[0]!.emit('started-loading', '/')
  windows.sendWhenReady('open-daily-note-from-tray')
  expect(sent.splice(0)).toHaveLength(1)
  const reloaded = loadPage()
  windows.sendWhenReady('open-daily-note-from-tray')
  expect(sent).toEqual([])
  windows.markListening(reloaded)
  expect(sent).toHaveLength(1)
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

test('who closes a small window keeps the main one, which stays for a tab if nothing brought it back', () => {
  const windows = setUp()
  const main = windows.createMainWindow()
  const capture = windows.createCaptureWindow('quickCapture')
  let close = (_page: { windowId: string }, _keepRunning?: boolean) => {}
  const handle = (name: string, handler: typeof close) => void (name === 'window-close' && (close = handler))
  let canHide = false
  registerWindowHandlers({
    ...({ channels: { handle, listen: nothing }, desktop } as never as Parameters<typeof registerWindowHandlers>[0]),
    windows,
    canHide: () => canHide,
  })
  const shown = () => [main.isVisible(), capture.isVisible()]
  for (const window of [main, capture]) window.show()

  close({ windowId: capture.id })
  expect(shown()).toEqual([true, false])
  close({ windowId: main.id }, true)
  expect(shown()).toEqual([true, false])
  canHide = true
  close({ windowId: main.id }, true)
  expect(shown()).toEqual([false, false])
  for (const window of desktop.windows) window.destroy()
})
