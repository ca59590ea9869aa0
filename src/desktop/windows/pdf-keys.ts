import type { DevtoolsPipe, Session } from './devtools-pipe.ts'

/** The browser's viewer of PDFs: a frame with its toolbar, and in it one with the document. */
const VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/'
const BINDING = 'yorvLeaveDocument'

const tellKeys = `addEventListener('keydown', ({ key, shiftKey }) => {
  if (key === 'F6' || key === 'Escape') ${BINDING}(JSON.stringify({ key, shiftKey }))
})`

/** The page gets the key as if it had been pressed beside the document, which loses the keyboard in any case. */
const takeKey = (key: string) => `(() => {
  const frame = document.activeElement
  if (frame?.localName !== 'iframe') return
  frame.dispatchEvent(new KeyboardEvent('keydown', { ...${key}, bubbles: true, cancelable: true }))
  if (document.activeElement === frame) frame.blur()
})()`

/** The viewer takes all keys once it was clicked: F6 and Escape lead out of it again. */
export function leadOutOfPdfs(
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
        if (name === BINDING) act(takeKey(payload)).catch(() => {})
      })
      tell(frame, 'Runtime.enable')
      tell(frame, 'Runtime.addBinding', { name: BINDING })
      tell(frame, 'Runtime.evaluate', { expression: tellKeys })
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
