import { useEffect } from 'react'
import { findAppBridge } from '#core/runtime/index.ts'
import { CaptureFrame } from '#core/ui/parts/capture-frame.tsx'
import type { WindowMode } from './window-mode.ts'

type CaptureMode = Exclude<WindowMode, 'main'>

const TITLES: Record<CaptureMode, string> = {
  'quick-capture': 'Quick capture',
  'task-quick-capture': 'Task capture',
  'scratchpad-jot': 'Jot',
}

function hide(mode: CaptureMode) {
  const bridge = findAppBridge()
  const request = {
    'quick-capture': bridge?.quickCaptureHide,
    'task-quick-capture': bridge?.taskQuickCaptureHide,
    'scratchpad-jot': bridge?.scratchpadJotHide,
  }[mode]
  void request?.()
}

/** Stands in the windows whose feature this build doesn't have. */
export default function MissingCapture({ mode }: { mode: CaptureMode }) {
  useEffect(() => {
    const press = (event: KeyboardEvent) => event.key === 'Escape' && hide(mode)
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  }, [mode])
  return (
    <CaptureFrame title={TITLES[mode]} hint="Esc to dismiss">
      <p>This window can't take anything yet. Open Yorv to write a note.</p>
    </CaptureFrame>
  )
}
