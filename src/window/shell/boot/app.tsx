import { lazy, Suspense } from 'react'
import { windowPages } from '#core/registry/views.ts'
import { MainWindow } from './main-window.tsx'
import { WINDOW_MODE, type WindowMode } from './window-mode.ts'

const MissingCapture = lazy(() => import('./missing-capture.tsx'))

/** A small window shows its one page and starts nothing else. */
function CaptureWindow({ mode }: { mode: Exclude<WindowMode, 'main'> }) {
  const page = windowPages.find(mode)
  return page ? <page.View /> : <MissingCapture mode={mode} />
}

export const App = () =>
  WINDOW_MODE === 'main' ? (
    <MainWindow />
  ) : (
    <Suspense>
      <CaptureWindow mode={WINDOW_MODE} />
    </Suspense>
  )
