import { findAppBridge } from './bridge.ts'

export const INBOX_CAPTURE_CHANGED_EVENT = 'yorv:inbox-capture-changed'

/** Notifies this window and all others that the table of captures has changed. */
export function notifyInboxCapturesChanged(): void {
  if (typeof window === 'undefined') return
  window.dispatchEvent(new Event(INBOX_CAPTURE_CHANGED_EVENT))
  void findAppBridge()?.broadcastInboxCapturesChanged?.()
}
