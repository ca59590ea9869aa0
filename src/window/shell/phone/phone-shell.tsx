import { useEffect, useState, type ReactNode } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { askBrainController } from '#core/ask-brain/index.ts'
import { createTileActions } from '#core/new-items/create-tiles.ts'
import { appStore, navigationController, uiStore, activePath } from '#core/workspace/index.ts'
import { BottomSheet, listenPhoneBackButton, useBackHandler, useOnScreenKeyboard } from '#core/ui/index.ts'
import { isDrawingPath } from '#shared/paths/index.ts'
import { openSearch } from '../actions.ts'
import { chromeAutoHideStore } from '../overlays/chrome-auto-hide.ts'
import { hasOverlay, openOverlay } from '#core/registry/overlays.ts'
import { mainViews } from '#core/registry/views.ts'
import { MobileBottomBar } from './bottom-bar.tsx'
import { MobileEditorTopBar } from './editor-top-bar.tsx'
import { usePullDownGesture, useSwipeLeftGesture, useSwipeRightGesture } from './gestures.ts'
import { describePlace, goBack, goBackOrExit, goForward } from './navigation.ts'
import { MobileQuickActionsButton } from './quick-actions-button.tsx'
import { PhoneTaskReminders } from './task-reminders.tsx'
import './phone.css'

const newTask = () => openOverlay('task-capture', { initialText: '' })

function toggleAskBrain() {
  const opens = appStore.getState().currentView !== 'chat'
  if (opens) askBrainController.mobileOpened('bottom_pill')
  navigationController.setCurrentView(opens ? 'chat' : 'files')
}

interface PhoneShellProps {
  /** Renders the sidebar. It calls `close` before it opens something. */
  drawSidebar(close: () => void): ReactNode
}

/** What phones have in addition: bars, gestures, the drawer and reminders. */
export default function PhoneShell({ drawSidebar }: PhoneShellProps) {
  const [isDrawerOpen, setDrawerOpen] = useState(false)
  const [isCreateOpen, setCreateOpen] = useState(false)
  const isZen = uiStore((state) => state.zenMode)
  const isKeyboardOpen = useOnScreenKeyboard().open
  const isReading = chromeAutoHideStore((state) => state.hidden)
  const isChat = appStore((state) => state.currentView === 'chat')
  const { path, editorVisible, canGoBack, canGoForward } = appStore(useShallow(describePlace))
  const isDrawing = editorVisible && path !== null && isDrawingPath(path)

  const openDrawer = () => setDrawerOpen(true)
  const closeDrawer = () => setDrawerOpen(false)
  usePullDownGesture({ onTrigger: openSearch })
  useSwipeRightGesture({ enabled: !isDrawerOpen && !isZen, onTrigger: openDrawer })
  useSwipeLeftGesture({ enabled: isDrawerOpen, onTrigger: closeDrawer })
  useBackHandler(isDrawerOpen, closeDrawer)
  // Close the drawer when the user has opened a note or view from it.
  useEffect(
    () =>
      appStore.subscribe((now, before) => {
        if (now.activeTabId !== before.activeTabId || activePath(now) !== activePath(before)) setDrawerOpen(false)
      }),
    [],
  )
  useEffect(() => listenPhoneBackButton(() => goBackOrExit()), [])

  return (
    <div className={`phone-shell ${editorVisible ? 'in-note' : ''} ${isKeyboardOpen ? 'typing' : ''}`}>
      <PhoneTaskReminders />
      {!isZen && (
        <MobileEditorTopBar
          hidden={isReading || isDrawing || isChat}
          editorVisible={editorVisible}
          onOpenDrawer={openDrawer}
          onOpenOverflow={() => openOverlay('command-palette')}
        />
      )}
      {!isZen && !isKeyboardOpen && (
        <>
          {!isChat && !isDrawing && <MobileQuickActionsButton hidden={isReading} />}
          <MobileBottomBar
            hidden={isReading}
            canGoBack={canGoBack}
            canGoForward={canGoForward}
            onBack={goBack}
            onForward={goForward}
            onSearch={openSearch}
            onNewNote={() => setCreateOpen(true)}
            onNewTask={newTask}
            onVoiceCapture={hasOverlay('voice-recorder') ? uiStore.getState().openVoiceRecorder : undefined}
            onAskBrain={mainViews.find('chat') && toggleAskBrain}
          />
        </>
      )}
      <BottomSheet
        open={isCreateOpen}
        title="Create"
        actions={createTileActions('sheet')}
        onClose={() => setCreateOpen(false)}
      />
      {isDrawerOpen && (
        <div className="side-drawer" onClick={(event) => event.target === event.currentTarget && closeDrawer()}>
          <div>{drawSidebar(closeDrawer)}</div>
        </div>
      )}
    </div>
  )
}
