import { lazyComponent } from '#core/registry/lazy-component.ts'
import { windowPages } from '#core/registry/views.ts'
import { MainWindow } from './main-window.tsx'
import { WINDOW_MODE, type WindowMode } from './window-mode.ts'

const missingCapture = lazyComponent(() => import('./missing-capture.tsx'))

/** A small window shows its one page and starts nothing else. */
function CaptureWindow({ mode }: { mode: Exclude<WindowMode, 'main'> }) {
  const page = windowPages.find(mode)
  return page ? <page.View /> : <missingCapture.View mode={mode} />
}

export const App = () => (WINDOW_MODE === 'main' ? <MainWindow /> : <CaptureWindow mode={WINDOW_MODE} />)
