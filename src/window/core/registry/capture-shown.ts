import { create } from 'zustand'
import { findAppBridge } from '../runtime/bridge.ts'

/** How often the small window has been shown. The first time, the page that it shows may still be on its way. */
export const captureShown = create(() => ({ times: 0 }))

export function followCaptureShown(mode: 'quick-capture' | 'scratchpad-jot' | 'task-quick-capture'): void {
  const bridge = findAppBridge()
  const subscribe = {
    'quick-capture': bridge?.onQuickCaptureShown,
    'scratchpad-jot': bridge?.onScratchpadJotShown,
    'task-quick-capture': bridge?.onTaskQuickCaptureShown,
  }[mode]
  subscribe?.(() => captureShown.setState(({ times }) => ({ times: times + 1 })))
}
