import type { WindowOptions } from '../types.ts'
import { limitPage, serveOnce, type AssetSource } from './foreign-page.ts'
import type { Windows } from './windows.ts'

const settling = 500
const preview: WindowOptions = { path: '', width: 800, height: 600 }

/** Shows the page in a window and opens the system's print dialog over it; both close together. */
export async function printPage(
  windows: Windows,
  html: string,
  asset: AssetSource,
): Promise<{ success: boolean; error?: string }> {
  const page = await serveOnce(html)
  let ready = () => {}
  const isReady = new Promise<void>((resolve) => (ready = resolve))
  const opened = windows.openForeign(page.address, preview, (session) => {
    void limitPage(session, page.address, asset).then(ready)
  })
  const { window } = opened
  try {
    return await new Promise((resolve) => {
      window.on('closed', () => resolve({ success: false, error: 'Print cancelled' }))
      window.on('load-failed', ({ text }) => resolve({ success: false, error: text }))
      window.on('finished-loading', ready)
      void isReady.then(() => {
        if (window.isDestroyed()) return
        window.show()
        setTimeout(() => {
          // Resolves when the dialog has been closed; no browser reports whether by its button or by "Cancel".
          opened
            .page()!
            .act("window.stop(); document.title = 'Print Preview'; window.print()")
            .then(
              () => resolve({ success: true }),
              (error: Error) => resolve({ success: false, error: error.message }),
            )
        }, settling)
      })
      opened.claim()
    })
  } finally {
    window.destroy()
    page.close()
  }
}
