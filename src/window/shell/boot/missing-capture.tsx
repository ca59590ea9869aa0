import { useEffect } from 'react'
import { findAppBridge } from '#core/runtime/index.ts'
import { CaptureFrame } from '#core/ui/parts/capture-frame.tsx'

/** Stands in the window for quick notes, whose feature this build doesn't have. */
export default function MissingCapture() {
  useEffect(() => {
    const press = (event: KeyboardEvent) => event.key === 'Escape' && void findAppBridge()?.quickCaptureHide?.()
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  }, [])
  return (
    <CaptureFrame title="Quick capture" hint="Esc to dismiss">
      <p>This window can't take anything yet. Open Yorv to write a note.</p>
    </CaptureFrame>
  )
}
