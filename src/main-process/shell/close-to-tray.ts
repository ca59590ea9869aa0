import type { DesktopWindow } from '#desktop'
import type { Page } from '../channels/index.ts'
import { askInPage, stillSaving } from './questions.ts'
import { finishPage } from './save-pages.ts'

/** In milliseconds. A window that hangs can be closed, too. */
const LONGEST_SILENCE = 6000

interface Given {
  showMainWindow(): void
  showMessage(title: string, message: string): void
}

/**
 * Hides the main window. While files are being copied or changes saved, the window stays and says so: whoever sees no
 * window may switch the machine off. If something can't be saved, the window tells this, even if it was hidden meanwhile.
 */
export function createTrayClosing({ showMainWindow, showMessage }: Given) {
  let closing: AbortController | null = null

  function stay() {
    closing?.abort()
    closing = null
  }

  async function close(window: DesktopWindow, page: Page | undefined): Promise<void> {
    if (!page) return window.hide()
    if (closing) return
    const { signal } = (closing = new AbortController())
    const finished = new AbortController()
    const silence = setTimeout(() => {
      stay()
      window.hide()
    }, LONGEST_SILENCE)

    async function tellSlow(changes: string[]) {
      clearTimeout(silence)
      if (signal.aborted) return
      const question = {
        ...stillSaving('The window', changes),
        buttons: ['Keep the window open', 'Go on in the background'],
      }
      const button = await askInPage(page!, question, AbortSignal.any([signal, finished.signal]))
      if (signal.aborted || finished.signal.aborted) return
      if (button === 1) window.hide()
      else stay()
    }

    const { saved, reason = '' } = await finishPage(page, (changes) => void tellSlow(changes))
    clearTimeout(silence)
    finished.abort()
    if (signal.aborted) return
    closing = null
    if (saved) return window.hide()
    showMainWindow()
    showMessage('Not everything could be saved', reason)
  }

  return {
    close,
    /** The user wants to see the window. */
    stay,
  }
}
