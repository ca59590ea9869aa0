import { PanelLeft, PanelRight } from 'lucide-react'
import { useEffect } from 'react'
import { isMacPlatform, isNativeMobile } from '#core/platform/index.ts'
import { appStore, findTab, uiStore, unsavedNotes } from '#core/workspace/index.ts'
import { useKeysOf } from '#core/settings/index.ts'
import { IconButton, useBreakpoint } from '#core/ui/index.ts'
import { WindowButtons } from '#core/ui/parts/window-buttons.tsx'
import { displayName } from '#core/note-files/note-titles.ts'
import { toggleSidebar } from '../actions.ts'
import { TabBar } from '../router/tab-bar.tsx'
import { CLOSED_COLUMN } from '../shell-store.ts'
import './title-bar.css'

/** Space in pixels for the window buttons, which the system draws on a Mac and this component elsewhere. */
const MAC_BUTTONS = 80
const WINDOW_BUTTONS = 132

function useWindowTitle() {
  const path = appStore((state) => findTab(state, state.activeTabId)?.path)
  const isUnsaved = unsavedNotes(({ paths }) => Boolean(path && paths.has(path)))
  const title = `${isUnsaved ? '• ' : ''}${path ? `${displayName(path)} - ` : ''}Yorv`
  useEffect(() => void (document.title = title), [title])
}

export function DesktopTitleBar() {
  useWindowTitle()
  const { isDesktop } = useBreakpoint()
  const sidebarKeys = useKeysOf('shortcuts.toggleSidebar')
  const rightBarKeys = useKeysOf('shortcuts.toggleRightBar')
  const isSplit = appStore((state) => state.splitView.enabled)
  const left = uiStore((state) => (state.sidebarCollapsed ? CLOSED_COLUMN : state.sidebarWidth))
  const right = uiStore((state) => (state.rightBarOpen ? state.rightBarWidth : CLOSED_COLUMN))
  const isRightOpen = uiStore((state) => state.rightBarOpen)
  const isZen = uiStore((state) => state.zenMode)
  if (isNativeMobile()) return null

  const mac = isMacPlatform()
  const paddingInlineStart = mac ? Math.max(0, MAC_BUTTONS - (isDesktop ? left : 0)) : 0
  const paddingInlineEnd = mac ? 0 : Math.max(0, WINDOW_BUTTONS - (isDesktop ? right : 0))
  return (
    <header className="title-bar" data-testid="desktop-title-bar" data-drag-region>
      {isDesktop && <div data-testid="titlebar-left-sidebar" style={{ width: left }} />}
      <div className="column" data-testid="titlebar-editor-column" style={{ paddingInlineStart, paddingInlineEnd }}>
        {!isDesktop && (
          <IconButton
            icon={PanelLeft}
            turns
            className="to-drawer"
            label="Toggle sidebar"
            keys={sidebarKeys}
            onClick={toggleSidebar}
          />
        )}
        {!isSplit && <TabBar />}
        {!isDesktop && (
          <IconButton
            icon={PanelRight}
            turns
            className="end to-drawer"
            label="Toggle right panel"
            keys={rightBarKeys}
            onClick={() => uiStore.getState().toggleRightBar()}
          />
        )}
      </div>
      {isDesktop && (
        <div className={isRightOpen ? 'open' : ''} data-testid="titlebar-right-sidebar" style={{ width: right }} />
      )}
      {!mac && !isZen && <WindowButtons />}
    </header>
  )
}
