import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { captureShown, onCaptureLeft } from '#core/registry/capture-shown.ts'
import { useViewLoads } from '#core/registry/typed-ahead.ts'
import { CaptureForm, defaultCaptureMode, type RefusedCapture } from './capture-form.tsx'
import { quickCaptureFacade } from './quick-capture-facade.ts'
import { unsavedCapture } from './unsaved-capture.ts'
import styles from './capture.module.css'

const loadNotes = () =>
  void quickCaptureFacade
    .loadNotes()
    .catch((error) => console.error('[QuickCaptureOverlay] Failed to load notes:', error))

/** The page of the small window that a global key opens over other programs. */
export default function QuickCaptureOverlay() {
  const [isReady, setReady] = useState(false)
  const [form, setForm] = useState<{ number: number; refused?: RefusedCapture }>({ number: 0 })
  // The window says that it is shown a moment after it takes keys and clicks, on a busy machine a long one.
  const isUsed = useRef(false)
  const beginAnew = (refused?: RefusedCapture) => {
    isUsed.current = false
    // With its focus at once: a key pressed before that would be lost.
    flushSync(() => setForm(({ number }) => ({ number: number + 1, refused })))
  }

  useViewLoads(!isReady)
  // Each showing takes over what has changed, and begins with a new form, unless a text waits in the old one.
  useEffect(() => {
    const renew = () => !unsavedCapture.isBlank || beginAnew()
    const use = () => (isUsed.current = true)
    async function refresh() {
      try {
        await quickCaptureFacade.loadOverlayData()
        await unsavedCapture.load('capture-window')
        setReady(true)
        if (defaultCaptureMode() === 'append') loadNotes()
      } catch (error) {
        console.error('[QuickCaptureOverlay] Failed to load data:', error)
      }
    }
    void refresh()
    const remove = captureShown.subscribe(() => {
      if (!isUsed.current) renew()
      void refresh()
    })
    addEventListener('input', use)
    addEventListener('pointerdown', use)
    const removeLeft = onCaptureLeft(renew)
    return () => {
      removeLeft()
      removeEventListener('input', use)
      removeEventListener('pointerdown', use)
      remove()
    }
  }, [])
  function close() {
    // First, so that keys that come before the window has gone are not added to what was captured.
    beginAnew()
    void quickCaptureFacade.hide()
  }

  if (!isReady) return null
  return (
    <main className={`capture-card whole-window ${styles.window}`}>
      <CaptureForm
        key={form.number}
        refused={form.refused}
        isWholeWindow
        onAppend={loadNotes}
        onClose={close}
        onRefused={(refused) => {
          beginAnew(refused)
          void quickCaptureFacade.show()
        }}
      />
    </main>
  )
}
