import { useEffect } from 'react'
import { findAppBridge } from '#core/runtime/index.ts'
import './jot.css'

interface MissingCaptureProps {
  mode: 'quick-capture' | 'task-quick-capture'
}

/** Stands in the windows whose feature this build doesn't have. */
export default function MissingCapture({ mode }: MissingCaptureProps) {
  const isTask = mode === 'task-quick-capture'
  useEffect(() => {
    const hide = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      const bridge = findAppBridge()
      void (isTask ? bridge?.taskQuickCaptureHide?.() : bridge?.quickCaptureHide?.())
    }
    addEventListener('keydown', hide)
    return () => removeEventListener('keydown', hide)
  }, [isTask])
  return (
    <div className="jot">
      <header data-drag-region>
        <b>{isTask ? 'Task capture' : 'Quick capture'}</b>
        <span>Esc to dismiss</span>
      </header>
      <p>This window can't take anything yet. Open Yorv to write a note.</p>
    </div>
  )
}
