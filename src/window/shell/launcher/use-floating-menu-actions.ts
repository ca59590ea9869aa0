import { appStore, dashboardController, navigationController, uiController } from '#core/workspace/index.ts'
import { scratchpadController } from '#core/services/scratchpad/scratchpad-controller.ts'
import { scratchpadStore } from '#core/services/scratchpad/scratchpad-store.ts'
import { type EventProperties } from '#core/telemetry/index.ts'
import { newDrawing, openDailyNote, openVoiceRecorder } from '../boot/commands.ts'
import { SHORTCUT_ACTIONS } from '../events/shortcut-actions.ts'
import { useFeaturePulse } from './feature-pulse.ts'

const report = (action: string, extra?: EventProperties) => uiController.floatingMenuAction(action, extra)

function openReflection() {
  const { splitView, toggleSplitView } = appStore.getState()
  if (splitView.enabled) toggleSplitView()
  navigationController.setCurrentView('files')
  appStore.setState({ activeTabId: null, activeTag: null, tagNotePaths: [] })
  dashboardController.setLens('reflect')
  report('reflect')
}

function toggleTasks() {
  if (appStore.getState().currentView === 'tasks') navigationController.returnToPrevious()
  else navigationController.setCurrentView('tasks')
  report('tasks')
}

/** Where the launcher leads, on the desktop and on the phone, and what is open already. */
export function useFloatingMenuActions() {
  const activeTabId = appStore((state) => state.activeTabId)
  const currentView = appStore((state) => state.currentView)
  const dashboardLens = appStore((state) => state.dashboardLens)
  const scratchpadOpen = scratchpadStore((state) => state.scratchpad.isOpen)
  const askBrain = useFeaturePulse('ask-brain')
  const scratchpad = useFeaturePulse('scratchpad')
  return {
    activeTabId,
    currentView,
    dashboardLens,
    scratchpadOpen,
    askBrainPulse: askBrain.shouldPulse,
    scratchpadPulse: scratchpad.shouldPulse,

    onDashboard() {
      navigationController.openDashboard()
      dashboardController.entered('fab')
      report('dashboard')
    },
    onReflect: openReflection,
    onTasks: toggleTasks,
    onAskBrain() {
      askBrain.dismiss()
      const opened = currentView !== 'chat'
      navigationController.setCurrentView(opened ? 'chat' : 'files')
      report('ask_brain', { opened })
    },
    onCanvas() {
      report('canvas')
      void newDrawing()
    },
    onScratchpad() {
      scratchpad.dismiss()
      scratchpadController.toggle()
      report('jot')
    },
    onDailyNote() {
      void openDailyNote()
      report('daily_note')
    },
    onKanban() {
      SHORTCUT_ACTIONS['shortcuts.kanban']?.()
      report('kanban')
    },
    onDiary() {
      SHORTCUT_ACTIONS['shortcuts.diary']?.()
      report('diary')
    },
    onVoice() {
      openVoiceRecorder()
      report('voice')
    },
  }
}

export type FloatingMenuActions = ReturnType<typeof useFloatingMenuActions>
