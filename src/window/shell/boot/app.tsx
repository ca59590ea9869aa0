import { windowPages } from '#core/registry/views.ts'
import { UiRoot } from '#core/ui/index.ts'
import { ToastHost } from '../overlays/toast-host.tsx'
import { MainWindow } from './main-window.tsx'
import { WINDOW_MODE, type WindowMode } from './window-mode.ts'

/** A small window shows its one page and starts nothing else. */
function CaptureWindow({ mode }: { mode: Exclude<WindowMode, 'main'> }) {
  const page = windowPages.find(mode)
  return (
    <UiRoot>
      <ToastHost />
      {page && <page.View />}
    </UiRoot>
  )
}

export const App = () => (WINDOW_MODE === 'main' ? <MainWindow /> : <CaptureWindow mode={WINDOW_MODE} />)
