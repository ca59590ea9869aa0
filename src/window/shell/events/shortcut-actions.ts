import {
  appStore,
  dashboardController,
  editorPanelsStore,
  navigationController,
  uiController,
  uiStore,
} from '#core/workspace/index.ts'
import { hasScreen } from '#core/registry/screens.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { scratchpadController } from '#core/services/scratchpad/scratchpad-controller.ts'
import type { ShortcutId } from '#shared/settings/index.ts'
import { newDrawing, openDailyNote, openSearch, openVoiceRecorder } from '../boot/commands.ts'
import { writeIn } from '../focus-text.ts'
import { openScreen, toggleScreen } from '../overlays/open-screens.ts'
import { presentCurrentNote } from '../palette/current-note.ts'
import { splitPanesController } from '../router/split-panes-controller.ts'

const workspace = () => appStore.getState()

async function writeDailyNote() {
  const path = await openDailyNote()
  if (path) writeIn(path)
}

function searchWords() {
  sendWindowEvent('yorv:open-vault-search')
  setTimeout(() => {
    const field = document.querySelector<HTMLInputElement>('[data-tour-target="search"] input')
    if (!field) return
    // The field's own setter would hide the change from the component that draws it.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, '#')
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.focus()
  }, 100)
}

const isKanban = () => ['kanban-manager', 'kanban-board'].includes(workspace().currentView)

function toggleKanban() {
  if (isKanban()) return navigationController.returnToPrevious()
  if (workspace().splitView.enabled) workspace().toggleSplitView()
  appStore.setState({ activeTabId: null, activeTag: null, tagNotePaths: [] })
  navigationController.setCurrentView('kanban-manager')
}

function togglePin() {
  const { activeTabId, togglePinTab } = workspace()
  if (activeTabId) togglePinTab(activeTabId)
}

/** What each shortcut of the window does; those of features stand in the registry of commands. */
export const SHORTCUT_ACTIONS: Partial<Record<ShortcutId, () => unknown>> = {
  'shortcuts.search': () => (hasScreen('search') ? toggleScreen('search') : openSearch()),
  'shortcuts.commandPalette': () => toggleScreen('command-palette'),
  'shortcuts.dailyNote': writeDailyNote,
  'shortcuts.findInFiles': () => sendWindowEvent('yorv:open-vault-search'),
  'shortcuts.wordSearch': searchWords,
  'shortcuts.templates': () => openScreen('templates'),
  'shortcuts.insertTemplate': () => openScreen('insert-template'),
  'shortcuts.presentNote': () => presentCurrentNote('shortcut'),
  'shortcuts.settings': () => openScreen('settings'),
  'shortcuts.goBack': () => workspace().navigateBack(),
  'shortcuts.goForward': () => workspace().navigateForward(),
  'shortcuts.toggleSidebar': () => uiController.toggleSidebar(),
  'shortcuts.toggleRightBar': () => uiStore.getState().toggleRightBar(),
  'shortcuts.splitRight': () => splitPanesController.split('horizontal', 'shortcut'),
  'shortcuts.splitDown': () => splitPanesController.split('vertical', 'shortcut'),
  'shortcuts.focusPrimary': () => splitPanesController.focus('primary'),
  'shortcuts.focusSecondary': () => splitPanesController.focus('secondary'),
  'shortcuts.moveTabToOtherPane': () => splitPanesController.moveActiveTabToOtherPane('shortcut'),
  'shortcuts.swapPanes': () => splitPanesController.swap('shortcut'),
  'shortcuts.closePane': () => splitPanesController.closePane(splitPanesController.focusedPane(), 'shortcut'),
  'shortcuts.extractSelectionToNewNote': () =>
    sendWindowEvent('yorv:extract-selection-to-new-note', { source: 'shortcut' }),
  'shortcuts.pinTab': togglePin,
  'shortcuts.toggleOutline': () => editorPanelsStore.getState().toggleOutlinePanel(),
  'shortcuts.toggleScratchpad': () => scratchpadController.toggle(),
  'shortcuts.zenMode': () => uiController.toggleZenMode(),
  'shortcuts.yorvMenu': () => sendWindowEvent('toggle-yorv-menu'),
  'shortcuts.dashboard'() {
    navigationController.openDashboard()
    dashboardController.entered('shortcut')
  },
  'shortcuts.askBrain': () =>
    navigationController.setCurrentView(workspace().currentView === 'chat' ? 'files' : 'chat'),
  'shortcuts.canvas': newDrawing,
  'shortcuts.kanban': toggleKanban,
  'shortcuts.diary': () =>
    workspace().currentView === 'diary'
      ? navigationController.returnToPrevious()
      : navigationController.setCurrentView('diary'),
  'shortcuts.voice': openVoiceRecorder,
  'shortcuts.tasks': () => openScreen('task-capture', { initialText: '' }),
  'shortcuts.taskQuickCapture': () => openScreen('task-capture', { initialText: '' }),
}
