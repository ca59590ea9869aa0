import { useEffect, useState } from 'react'
import { captureShown } from '#core/registry/capture-shown.ts'
import { settingsStore } from '#core/settings/index.ts'
import { CaptureForm } from './capture-form.tsx'
import { quickCaptureFacade } from './quick-capture-facade.ts'
import styles from './capture.module.css'

const hide = () => void quickCaptureFacade.hide()
const loadNotes = () =>
  void quickCaptureFacade
    .loadNotes()
    .catch((error) => console.error('[QuickCaptureOverlay] Failed to load notes:', error))

/** The page of the small window that a global key opens over other programs. Each showing begins with an empty form. */
export default function QuickCaptureOverlay() {
  // The first time the page may be there before the window says that it is shown.
  const showing = Math.max(1, captureShown().times)
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    quickCaptureFacade.loadOverlayData().then(
      () => setReady(true),
      (error) => console.error('[QuickCaptureOverlay] Failed to load data:', error),
    )
  }, [showing])
  if (!isReady) return null
  const mode = settingsStore.getState().getSetting('files.quickCaptureMode') === 'append' ? 'append' : 'new'
  return (
    <main className={`capture-card whole-window ${styles.window}`}>
      <CaptureForm key={showing} initialMode={mode} isWholeWindow onAppend={loadNotes} onClose={hide} />
    </main>
  )
}
