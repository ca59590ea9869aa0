import type { DesktopWindow, WindowOptions } from '../types.ts'
import { createDesktopWindow } from './desktop-window.ts'
import { createPlainFrame } from './frame.ts'
import type { Page } from './page.ts'

const unreachable = () => Promise.reject(new Error('The page is in a browser of the user'))

const userPage: Page = {
  session: { id: undefined, send: unreachable, on() {} },
  targetId: '',
  loading: false,
  crashed: false,
  reload() {},
  resize() {},
  evaluate: unreachable,
  act: unreachable,
  pathsOf: async () => [],
}

/** Stands for a page that the user opens in a browser: the program goes on as if it were shown. */
export function createAbsentWindow(id: string, options: WindowOptions): DesktopWindow {
  const absent = createDesktopWindow({
    id,
    options,
    createFrame: (emit) => {
      const frame = createPlainFrame(
        options,
        (event) => (event === 'fullscreen' ? emit(event, frame.state.fullScreen) : emit(event)),
        () => {},
      )
      return frame
    },
    closePage() {},
    dragOut: async () => false,
  })
  absent.setPage(userPage)
  absent.emit('ready-to-show')
  absent.emit('finished-loading', options.path)
  setImmediate(absent.claim)
  return absent.window
}
