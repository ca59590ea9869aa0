import type { Desktop } from '#desktop'
import type { Context } from '../start/context.ts'

/** What pages ask of the windows; each acts on the window it names, whoever asks. */
export function registerWindowHandlers({
  channels,
  windows,
  desktop,
}: Pick<Context, 'channels' | 'windows' | 'desktop'>) {
  channels.handle('window-minimize', () => windows.getMainWindow()?.minimize())
  channels.handle('window-maximize', () => {
    const window = windows.getMainWindow()
    if (window?.isMaximized()) window.restore()
    else window?.maximize()
  })
  channels.handle('window-close', () => windows.getMainWindow()?.close())
  channels.handle('set-fullscreen', (_page, flag) => windows.getMainWindow()?.setFullScreen(Boolean(flag)))
  channels.handle('is-fullscreen', () => windows.getMainWindow()?.isFullScreen() ?? false)
  channels.handle('open-external', (_page, address) => openExternal(desktop, address))

  const show = (name: 'quickCapture' | 'taskCapture') => () => windows.openCapture(name).then(() => true as const)
  channels.handle('quick-capture-show', show('quickCapture'))
  channels.handle('task-quick-capture-show', show('taskCapture'))
  const hide = (name: 'quickCapture' | 'taskCapture' | 'jot') => () => {
    windows.hideCaptureWindow(name)
    return true as const
  }
  channels.handle('quick-capture-hide', hide('quickCapture'))
  channels.handle('task-quick-capture-hide', hide('taskCapture'))
  channels.handle('scratchpad-jot-hide', hide('jot'))
  channels.handle('clipboard-read-text', () => desktop.clipboard.readText().catch(() => ''))
  channels.handle('clipboard-write-text', async (_page, text) => {
    await desktop.clipboard.writeText(String(text))
    return true as const
  })
  channels.handle('open-note-in-main-window', (_page, path) => {
    windows.showMainWindow()
    windows.sendToMain('open-note-request', path)
    return true
  })
}

/** Only web pages leave the program: other schemes could start anything. */
export async function openExternal(desktop: Desktop, address: unknown): Promise<boolean> {
  try {
    const { protocol, href } = new URL(String(address))
    if (protocol !== 'http:' && protocol !== 'https:') {
      console.warn('[Main] Blocked non-http(s) URL:', address)
      return false
    }
    await desktop.openAddress(href)
    return true
  } catch (error) {
    console.error('[Main] Error opening external URL:', error)
    return false
  }
}
