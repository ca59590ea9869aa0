import { closeOverlay, hasOverlay, openOverlay } from '#core/registry/overlays.ts'
import { onWindowEvent, sendWindowEvent } from '#core/registry/window-events.ts'
import { appStore } from '#core/workspace/index.ts'

export interface TextCaptureRequest {
  kind: 'note' | 'task'
  source: 'selection_toolbar' | 'android_process_text' | 'android_share' | 'ios_share'
  text: string
}

declare module '#core/registry/window-events.ts' {
  /** Text on its way into a note or task: its request, and its receiver. */
  interface WindowEvents {
    'yorv:text-capture-request': TextCaptureRequest
    'yorv:text-capture-handler-probe': undefined
    'yorv:text-capture-handler-ready': undefined
  }
}

const LONGEST = 100_000
const SOURCES = ['selection_toolbar', 'android_process_text', 'android_share', 'ios_share']

/** Checks a request, since any script can send the event. Returns null if it is invalid. */
export function readTextCaptureRequest(detail: unknown): TextCaptureRequest | null {
  const { kind, source, text } = (detail ?? {}) as Partial<TextCaptureRequest>
  if ((kind !== 'note' && kind !== 'task') || !source || !SOURCES.includes(source) || typeof text !== 'string')
    return null
  const wanted = text.slice(0, LONGEST)
  return wanted.trim() ? { kind, source, text: wanted } : null
}

function capture({ kind, source, text }: TextCaptureRequest) {
  if (kind === 'note') {
    closeOverlay('task-capture')
    openOverlay('quick-capture', { initialContent: text, captureSource: source })
  } else {
    closeOverlay('quick-capture')
    openOverlay('task-capture', { initialText: text, captureSource: source })
  }
}

const canTake = ({ onboardingComplete, vaultPath } = appStore.getState()) =>
  onboardingComplete && vaultPath !== null && hasOverlay('quick-capture')

/** Takes texts while the window shows a vault, and says so when that begins. */
export function followTextCaptureRequests(): () => void {
  const sayReady = () => {
    if (canTake()) sendWindowEvent('yorv:text-capture-handler-ready')
  }
  const removers = [
    onWindowEvent('yorv:text-capture-request', (detail) => {
      const request = readTextCaptureRequest(detail)
      if (request && canTake()) capture(request)
    }),
    onWindowEvent('yorv:text-capture-handler-probe', sayReady),
    appStore.subscribe((state, before) => {
      if (canTake(state) && !canTake(before)) sayReady()
    }),
  ]
  sayReady()
  return () => removers.forEach((remove) => remove())
}
