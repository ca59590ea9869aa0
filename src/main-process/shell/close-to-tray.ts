import type { DesktopWindow } from '#desktop'
import type { Page } from '../channels/index.ts'
import { createLeaving } from './leaving.ts'
import { askInPage, stillSaving } from './questions.ts'
import { finishPage, whyNotSaved } from './save-pages.ts'

interface Given {
  showMainWindow(): void
  showMessage(title: string, message: string): void
}

/**
 * Hides the main window. While files are being copied or changes saved, the window stays and says so: whoever sees no
 * window may switch the machine off. If something can't be saved, the window tells this, even if it was hidden meanwhile.
 */
export function createTrayClosing({ showMainWindow, showMessage }: Given) {
  let closing: ReturnType<typeof createLeaving> | null = null

  function close(window: DesktopWindow, page: Page | undefined): void {
    if (!page) return window.hide()
    if (closing) return
    closing = createLeaving({
      saveTexts: ({ tellSlow }) => finishPage(page, tellSlow),
      async mayLeaveUnfinished(changes, _isForced, signal) {
        const buttons = ['Keep the window open', 'Go on in the background']
        const button = await askInPage(page, { ...stillSaving('The window', changes), buttons }, signal)
        if (button !== 1) return false
        window.hide()
        // The attempt goes on, since saving may still fail.
        return new Promise(() => {})
      },
      async mayLoseTexts() {
        showMainWindow()
        showMessage('Not everything could be saved', whyNotSaved())
        return false
      },
      stay: () => (closing = null),
      end() {
        closing = null
        window.hide()
      },
    })
    void closing.leave('user')
  }

  return {
    close,
    /** The user wants to see the window. */
    stay: () => closing?.stay(),
  }
}
