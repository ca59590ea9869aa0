import type { Desktop } from '#desktop'
import type { Windows } from './windows.ts'

/** Keys that work while other programs have the focus. */
export async function registerGlobalShortcuts(desktop: Desktop, windows: Windows): Promise<void> {
  const mac = process.platform === 'darwin'
  const shortcuts: [keys: string, run: () => void, refused: string][] = [
    [
      mac ? 'Ctrl+Shift+N' : 'Alt+Shift+N',
      () => void windows.openCapture('quickCapture'),
      '[Main] Failed to register quick capture shortcut',
    ],
    [
      mac ? 'Ctrl+Shift+J' : 'Alt+Shift+J',
      () => void windows.openCapture('jot'),
      '[Main] Failed to register scratchpad jot shortcut',
    ],
    [
      mac ? 'Cmd+Option+G' : 'Ctrl+Alt+G',
      () => {
        windows.showMainWindow()
        windows.sendWhenReady('trigger-gsd-mode')
      },
      '[Main] Failed to register GSD mode shortcut',
    ],
    [
      'Ctrl+Shift+Y',
      () => void windows.openCapture('taskCapture'),
      '[Main] Failed to register task quick-capture shortcut',
    ],
  ]
  for (const [keys, run, refused] of shortcuts) {
    if ((await desktop.registerShortcut(keys, run)) !== 'set') console.warn(refused)
  }
}
