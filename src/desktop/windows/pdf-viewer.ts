import { PDF_FORM_ENTERED } from '#shared/pdf-form-entered.ts'
import type { DevtoolsPipe, Session } from './devtools-pipe.ts'

/** The browser's PDF viewer consists of a frame with its toolbar, and in it a frame with the document. */
const VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/'
const BINDING = 'yorvTellPage'

/** Reports F6 and Escape to the page, and when the cursor enters a text field, which the viewer announces by a message. */
const tellPage = `
addEventListener('keydown', ({ key, shiftKey }) => {
  if (key === 'F6' || key === 'Escape') ${BINDING}(JSON.stringify({ key, shiftKey }))
})
addEventListener('message', ({ data }) => {
  if (data?.type === 'formFocusChange' && data.focused === 'text') ${BINDING}('null')
}, true)`

/** Repeats the key on the PDF's frame, so that the page handles it, or reports that the user fills in a form. */
const hear = (key: string) => `(() => {
  const [frame, key] = [document.activeElement, ${key}]
  if (frame?.localName !== 'iframe') return
  if (!key) return void frame.dispatchEvent(new Event('${PDF_FORM_ENTERED}'))
  frame.dispatchEvent(new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true }))
  if (document.activeElement === frame) frame.blur()
})()`

/**
 * A clicked PDF viewer takes all keys. This makes F6 and Escape leave it, and tells the page when the user begins to
 * fill in a form.
 */
export function followPdfViewers(
  page: Session,
  { session, forget }: Pick<DevtoolsPipe, 'session' | 'forget'>,
  act: (script: string) => Promise<unknown>,
): void {
  const follow = (parent: Session, isViewer: boolean) => {
    const tell = (to: Session, method: string, params?: Record<string, unknown>) =>
      void to.send(method, params).catch(() => {})
    parent.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      if (!isViewer && !targetInfo.url.startsWith(VIEWER)) return tell(parent, 'Target.detachFromTarget', { sessionId })
      const frame = session(sessionId)
      frame.on('Runtime.bindingCalled', ({ name, payload }) => {
        if (name === BINDING) act(hear(payload)).catch(() => {})
      })
      tell(frame, 'Runtime.enable')
      tell(frame, 'Runtime.addBinding', { name: BINDING })
      tell(frame, 'Runtime.evaluate', { expression: tellPage })
      if (!isViewer) follow(frame, true)
    })
    parent.on('Target.detachedFromTarget', ({ sessionId }) => forget(sessionId))
    tell(parent, 'Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: 'iframe' }],
    })
  }
  follow(page, false)
}
