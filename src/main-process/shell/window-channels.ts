import type { Desktop } from '#desktop'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { findAsset } from '../pages/index.ts'
import type { Context } from './context.ts'
import { createCopiedText } from './copied-text.ts'
import { openWithDesktop } from './open-with-desktop.ts'
import type { Windows } from './windows.ts'

/** What pages ask of the windows; each acts on the window it names, from any page. */
export function registerWindowHandlers({
  channels,
  windows,
  desktop,
  index,
  getVaultPath,
  canHide,
}: Pick<Context, 'channels' | 'desktop' | 'index' | 'getVaultPath'> & { windows: Windows; canHide(): boolean }) {
  channels.handle('window-minimize', () => windows.getMainWindow()?.minimize())
  channels.handle('window-maximize', () => {
    const window = windows.getMainWindow()
    if (window?.isMaximized()) window.restore()
    else window?.maximize()
  })
  // Ctrl+Shift+W closes the window in which it is pressed.
  channels.handle('window-close', ({ windowId }, keepRunning) => {
    if (!keepRunning || canHide()) (windows.byId(windowId) ?? windows.getMainWindow())?.close()
  })
  channels.handle('set-fullscreen', (_page, flag) => windows.getMainWindow()?.setFullScreen(Boolean(flag)))
  channels.handle('is-fullscreen', () => windows.getMainWindow()?.isFullScreen() ?? false)
  channels.handle('open-external', (_page, address) => openExternal(desktop, address, getVaultPath()))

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
  const copied = createCopiedText(desktop.clipboard)
  channels.handle('clipboard-read-text', () => copied.readText().catch(() => ''))
  channels.handle('clipboard-write-text', async (_page, text) => {
    await copied.writeText(String(text))
    return true as const
  })
  channels.handle('clipboard-read-copied', () => copied.readNew().catch(() => ''))
  channels.listen('clipboard-settle-copied', (_page, text) => copied.settle(String(text)))
  channels.listen('clipboard-keep-private', (_page, text) => copied.keepPrivate(String(text)))
  channels.listen('clipboard-protect', (_page, text) => {
    copied.keepPrivate(String(text))
    index
      .protectText(String(text))
      .catch((error) => console.error('[Main] The inbox may still have words of a protected note:', error))
  })
  channels.handle('open-note-in-main-window', (_page, path) => {
    windows.showMainWindow()
    windows.sendWhenReady('open-note-request', path)
    return true
  })
}

/** Opens web pages, mail addresses and files of the vault in their programs. Other schemes could start anything. */
export async function openExternal(desktop: Desktop, address: unknown, vault: string | null = null): Promise<boolean> {
  try {
    const { protocol, href } = new URL(String(address))
    if (protocol === 'yorv-asset:') {
      const asset = vault ? await findAsset(vault, String(address)) : null
      let refusal = 'There is no such file in the vault'
      if (asset?.exists)
        refusal = isLockedFilePath(asset.file) ? 'It is protected' : await openWithDesktop(desktop, asset.file)
      if (refusal) console.warn('[Main] Could not open a file of the vault:', refusal)
      return !refusal
    }
    if (!/^(?:https?|mailto):$/.test(protocol)) {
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
