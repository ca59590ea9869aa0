import { create } from 'zustand'
import { findAppBridge } from '../runtime/bridge.ts'

/** How often the capture window has been shown. The first time, its page may still be loading. */
export const captureShown = create(() => ({ times: 0 }))

const SETTLED = 300

/** The window hides once it has lost the focus, unless it only takes it anew while it is being shown. */
export function onCaptureLeft(listener: () => void): () => void {
  const leave = () => setTimeout(() => document.hasFocus() || listener(), SETTLED)
  addEventListener('blur', leave)
  return () => removeEventListener('blur', leave)
}

export function followCaptureShown(mode: 'quick-capture' | 'scratchpad-jot' | 'task-quick-capture'): void {
  const bridge = findAppBridge()
  const subscribe = {
    'quick-capture': bridge?.onQuickCaptureShown,
    'scratchpad-jot': bridge?.onScratchpadJotShown,
    'task-quick-capture': bridge?.onTaskQuickCaptureShown,
  }[mode]
  subscribe?.(() => captureShown.setState(({ times }) => ({ times: times + 1 })))
}
