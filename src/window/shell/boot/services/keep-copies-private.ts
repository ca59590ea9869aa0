import { onClipboardUse } from '#core/platform/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { appStore, focusedPath } from '#core/workspace/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { WINDOW_MODE } from '../window-mode.ts'

/** For the small windows, which have no list of what is unlocked. */
let isElsewhereUnlocked = false

async function lookElsewhere(): Promise<void> {
  const sessions = await findAppBridge()?.listProtectedSessions?.()
  isElsewhereUnlocked = Boolean(sessions?.unlockedRoots.length)
}

function follow(text: string): void {
  const path = focusedPath()
  const { activeElement } = document
  if (!text) return
  if (path && isLockedFilePath(path)) findAppBridge()?.protectCopiedText?.(text)
  else if (
    appStore.getState().unlockedProtectedRoots.length ||
    isElsewhereUnlocked ||
    // Shapes are copied as code.
    activeElement?.closest('.excalidraw') ||
    activeElement?.matches('[type="password"]')
  )
    findAppBridge()?.keepCopiedTextPrivate?.(text)
}

/**
 * The inbox files what is copied, but the words of a protected note stand nowhere else. While it is unlocked, any other
 * note, board or dialog may show them, too, and the user may paste them into any window. So nothing is filed then that was
 * copied or pasted in Yorv.
 */
export function keepCopiesPrivate(): void {
  for (const name of ['copy', 'cut', 'paste'] as const)
    addEventListener(
      name,
      ({ clipboardData }) => follow(clipboardData?.getData('text/plain') || String(getSelection())),
      // The editor may stop it. What is copied is known only behind the editor.
      name === 'paste',
    )
  onClipboardUse(follow)
  if (WINDOW_MODE === 'main') return
  void lookElsewhere()
  addEventListener('focus', () => void lookElsewhere())
}
