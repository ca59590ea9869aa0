import { useEffect, useEffectEvent } from 'react'
import { onWindowEvent, sendWindowEvent, type TextCaptureRequest } from '#core/registry/window-events.ts'

const LONGEST = 100_000
const SOURCES = ['selection_toolbar', 'android_process_text', 'android_share', 'ios_share']

type Open = (text: string, source: string) => void

/** The request as it can be carried out, or null: anything may send the event. */
export function readTextCaptureRequest(detail: unknown): TextCaptureRequest | null {
  const { kind, source, text } = (detail ?? {}) as Partial<TextCaptureRequest>
  if ((kind !== 'note' && kind !== 'task') || !source || !SOURCES.includes(source) || typeof text !== 'string')
    return null
  const wanted = text.slice(0, LONGEST)
  return wanted.trim() ? { kind, source, text: wanted } : null
}

export function useTextCaptureRequests(openNoteCapture: Open, openTaskCapture: Open, isEnabled = true): void {
  const take = useEffectEvent((detail: unknown) => {
    const request = readTextCaptureRequest(detail)
    if (request) (request.kind === 'note' ? openNoteCapture : openTaskCapture)(request.text, request.source)
  })
  useEffect(() => {
    if (!isEnabled) return
    const sayReady = () => sendWindowEvent('yorv:text-capture-handler-ready')
    const removers = [
      onWindowEvent('yorv:text-capture-request', (detail) => take(detail)),
      onWindowEvent('yorv:text-capture-handler-probe', sayReady),
    ]
    sayReady()
    return () => removers.forEach((remove) => remove())
  }, [isEnabled])
}
