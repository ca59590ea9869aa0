import { create } from 'zustand'
import { findAppBridge } from '../runtime/bridge.ts'

/** How often the capture window has been shown. The first time, its page may still be loading. */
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
