import { captureShown, followCaptureShown } from '#core/registry/capture-shown.ts'
import QuickCaptureOverlay from './quick-capture-overlay.tsx'

followCaptureShown('quick-capture')

/** The page of the small window, and how often it has heard that it is shown. */
export default function OverlayWindow() {
  return (
    <>
      <QuickCaptureOverlay />
      <output>{captureShown(({ times }) => times)}</output>
    </>
  )
}
