import { useLayoutEffect, type CSSProperties, type ReactNode } from 'react'
import { uiController, uiStore } from '#core/workspace/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { useBreakpoint } from '#core/ui/index.ts'
import { ErrorBoundary, PanelErrorFallback } from '../parts/error-boundary.tsx'
import { FloatingMenu } from '../launcher/floating-menu.tsx'
import { lazyComponent } from '#core/registry/lazy-component.ts'
import { openOverlay } from '#core/registry/overlays.ts'
import { OverlayLayers } from '../overlays/overlay-layers.tsx'
import { RightBar } from '../right-bar/right-bar.tsx'
import { MainContent } from '../router/main-content.tsx'
import { CLOSED_COLUMN } from '../shell-store.ts'
import { Sidebar } from '../sidebar/sidebar.tsx'
import { SideDrawer } from './side-drawer.tsx'
import { DesktopTitleBar } from './title-bar.tsx'
import './window-frame.css'

// Only phones load this code.
const phoneShell = lazyComponent(() => import('../phone/phone-shell.tsx'))

const openSettings = () => openOverlay('settings')
const openFeedback = () => openOverlay('feedback')
const captureNote = () => openOverlay('quick-capture')

/** Shows an error in place of a panel that fails, while the others go on working. */
const Panel = ({ name, children }: { name: string; children: ReactNode }) => (
  <ErrorBoundary fallback={<PanelErrorFallback name={name} />}>{children}</ErrorBoundary>
)

const SidePanel = ({ isDrawer }: { isDrawer?: boolean }) => (
  <Panel name="Sidebar">
    <Sidebar
      isDrawer={isDrawer}
      onQuickCapture={captureNote}
      onOpenSettings={openSettings}
      onOpenFeedback={openFeedback}
    />
  </Panel>
)

/** Closes the phone's drawer before a command from the sidebar opens something. */
function drawPhoneSidebar(close: () => void) {
  const closed = (run: () => void) => () => {
    close()
    run()
  }
  return (
    <Panel name="Sidebar">
      <Sidebar
        isMobileOverlay
        onMobileNavigate={close}
        onQuickCapture={closed(captureNote)}
        onOpenSettings={closed(openSettings)}
        onOpenFeedback={closed(openFeedback)}
      />
    </Panel>
  )
}

const RightPanel = ({ isDrawer }: { isDrawer?: boolean }) => (
  <Panel name="Right panel">
    <RightBar isDrawer={isDrawer} />
  </Panel>
)

const ZenExitHint = () => (
  <button type="button" className="zen-exit-hint" dir="ltr" onClick={() => uiController.setZenMode(false)}>
    <b>You got this!</b>
    <span>Esc to exit Zen</span>
  </button>
)

/** The columns of the main window and what floats inside them. */
export function Workspace() {
  const { isDesktop } = useBreakpoint()
  const isZen = uiStore((state) => state.zenMode)
  const width = uiStore((state) => (state.sidebarCollapsed ? CLOSED_COLUMN : state.sidebarWidth))
  const drawer = uiStore((state) => state.drawer)
  useLayoutEffect(() => uiStore.getState().setNarrow(!isDesktop), [isDesktop])
  return (
    <div className={`window-frame ${isZen ? 'zen' : ''}`} style={{ '--side': `${width}px` } as CSSProperties}>
      <DesktopTitleBar />
      {isDesktop && !isZen && (
        <div className="side">
          <SidePanel />
        </div>
      )}
      <div className="main">
        <Panel name="Editor">
          <MainContent />
        </Panel>
      </div>
      {isDesktop && !isZen && (
        <div className="right">
          <RightPanel />
        </div>
      )}
      {!isDesktop && !isZen && drawer === 'sidebar' && !isNativeMobile() && (
        <SideDrawer>
          <SidePanel isDrawer />
        </SideDrawer>
      )}
      {!isDesktop && !isZen && drawer === 'right-bar' && (
        <SideDrawer fromEnd>
          <RightPanel isDrawer />
        </SideDrawer>
      )}
      {isNativeMobile() ? <phoneShell.View drawSidebar={drawPhoneSidebar} /> : !isZen && <FloatingMenu />}
      <OverlayLayers inWorkspace />
      {isZen && <ZenExitHint />}
    </div>
  )
}
