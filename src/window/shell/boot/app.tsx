import { lazy, Suspense } from 'react'
import { FeatureScreen, hasScreen } from '#core/registry/screens.ts'
import { MainWindow } from './main-window.tsx'
import { WINDOW_MODE, type WindowMode } from './window-mode.ts'

const ScratchpadJot = lazy(() => import('./jot/scratchpad-jot.tsx'))
const MissingCapture = lazy(() => import('./jot/missing-capture.tsx'))

/** A small window shows its one page and starts nothing else. */
function CaptureWindow({ mode }: { mode: Exclude<WindowMode, 'main'> }) {
  if (mode === 'scratchpad-jot') return <ScratchpadJot />
  const name = mode === 'quick-capture' ? 'quick-capture-window' : 'task-capture-window'
  return hasScreen(name) ? <FeatureScreen name={name} given={{}} /> : <MissingCapture mode={mode} />
}

export const App = () =>
  WINDOW_MODE === 'main' ? (
    <MainWindow />
  ) : (
    <Suspense>
      <CaptureWindow mode={WINDOW_MODE} />
    </Suspense>
  )
