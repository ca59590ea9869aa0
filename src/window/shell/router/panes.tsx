import { FileQuestion } from 'lucide-react'
import { memo, useMemo, type CSSProperties, type FocusEvent } from 'react'
import { isNativeMobile } from '#core/platform/index.ts'
import { fileViewFor, tabPages } from '#core/registry/views.ts'
import { displayName } from '#core/note-files/note-titles.ts'
import {
  activeTabIdOf,
  appStore,
  findTab,
  tabsOfPane,
  uiStore,
  type PaneId,
  type WorkspaceTab,
} from '#core/workspace/index.ts'
import { EmptyState } from '#core/ui/index.ts'
import { PageHead } from './page-head.tsx'
import { PaneDivider } from './pane-divider.tsx'
import { PaneDropOverlay } from './pane-drop-overlay.tsx'
import { PaneTabStrip } from './pane-tab-strip.tsx'
import { StartKeys } from './start-keys.tsx'
import './panes.css'

const STRIP_HEIGHT = 34

const UnknownFile = ({ path, paneId }: { path: string; paneId: PaneId }) => (
  <>
    <PageHead key={path} path={path} paneId={paneId} />
    <div className="middle">
      <EmptyState icon={FileQuestion} title={displayName(path)}>
        Files of this kind can't be shown yet
      </EmptyState>
    </div>
  </>
)

interface PaneContentProps {
  paneId: PaneId
  kind: WorkspaceTab['kind']
  path: string | null
  isFocused: boolean
}

function PaneContent({ paneId, kind, path, isFocused }: PaneContentProps) {
  const page = kind && tabPages.find(kind)
  if (page) return <page.View kind={kind} />
  if (!path)
    return (
      <div className="middle">
        <StartKeys />
      </div>
    )
  const view = fileViewFor(path)
  if (!view) return <UnknownFile path={path} paneId={paneId} />
  return (
    <>
      {!view.hasHead && <PageHead key={path} path={path} paneId={paneId} />}
      <view.View path={path} paneId={paneId} isFocused={isFocused} showPanels={isFocused} />
    </>
  )
}

const Pane = memo(function Pane({ paneId, isSplit }: { paneId: PaneId; isSplit: boolean }) {
  const allTabs = appStore((state) => state.tabs)
  const tabs = useMemo(() => tabsOfPane(allTabs, paneId), [allTabs, paneId])
  const activeTabId = appStore((state) => activeTabIdOf(state, paneId))
  const kind = appStore((state) => findTab(state, activeTabId)?.kind)
  const path = appStore((state) => findTab(state, activeTabId)?.path ?? null)
  const isFocused = appStore(({ splitView }) => !splitView.enabled || splitView.focusedPane === paneId)
  const isZen = uiStore((state) => state.zenMode)

  const focus = () => {
    if (!isFocused) appStore.getState().setSplitFocus(paneId)
  }
  // A closing menu or dialog only returns the focus, so the user has not chosen this pane.
  const followFocus = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget instanceof Element && relatedTarget.closest('.window-frame')) focus()
  }
  return (
    <section
      className={`shell-pane ${isSplit && isFocused ? 'focused' : ''}`}
      data-pane={paneId}
      onMouseDownCapture={focus}
      onFocusCapture={followFocus}
    >
      {isSplit && !isZen && (
        <PaneTabStrip paneId={paneId} tabs={tabs} activeTabId={activeTabId} isFocused={isFocused} />
      )}
      <PaneContent paneId={paneId} kind={kind} path={path} isFocused={isFocused} />
      {!isNativeMobile() && <PaneDropOverlay paneId={paneId} topOffset={isSplit ? STRIP_HEIGHT : 0} />}
    </section>
  )
})

/** The open notes, in one pane or in two. */
export function Panes() {
  const isSplit = appStore((state) => state.splitView.enabled) && !isNativeMobile()
  const orientation = appStore((state) => state.splitView.orientation)
  const divider = appStore((state) => state.splitView.dividerPosition)
  return (
    <div className={`shell-panes ${isSplit ? orientation : ''}`} style={{ '--first': `${divider}%` } as CSSProperties}>
      <Pane paneId="primary" isSplit={isSplit} />
      {isSplit && <PaneDivider />}
      {isSplit && <Pane paneId="secondary" isSplit />}
    </div>
  )
}
