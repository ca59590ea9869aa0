import { shellController } from '#core/platform/index.ts'
import { appStore, findTab, otherPane, type PaneId } from '#core/workspace/index.ts'
import { deleteNote, FILE_COMMANDS } from '../note-actions.ts'
import { splitPanesController } from './split-panes-controller.ts'

/** Activates the tab first, since the menu may belong to one in the background. */
function split(tabId: string, orientation: 'horizontal' | 'vertical') {
  appStore.getState().setActiveTab(tabId)
  splitPanesController.split(orientation, 'tab_context')
}

/** Commands for tabs that show a note. */
const NOTE_COMMANDS: Record<string, (path: string) => unknown> = { ...FILE_COMMANDS, 'delete-note': deleteNote }

const TAB_COMMANDS: Record<string, (tabId: string, pane: PaneId) => void> = {
  'toggle-pin': (tabId) => appStore.getState().togglePinTab(tabId),
  'close-tab': (tabId) => appStore.getState().closeTab(tabId),
  'close-all': (tabId) => appStore.getState().closeAllTabs(tabId),
  'close-others': (tabId) => appStore.getState().closeOtherTabs(tabId),
  'close-right': (tabId) => appStore.getState().closeTabsToRight(tabId),
  'split-right': (tabId) => split(tabId, 'horizontal'),
  'split-down': (tabId) => split(tabId, 'vertical'),
  'move-to-other-pane': (tabId, pane) => splitPanesController.moveTab(tabId, otherPane(pane), 'tab_context'),
}

/** Runs the commands from the context menus of tabs in both panes. Returns a function that stops it. */
export const followTabMenu = (): (() => void) =>
  shellController.onTabContextMenuCommand((command, tabId, path) => {
    const pane = findTab(appStore.getState(), tabId)?.pane
    if (!pane) return
    if (path && Object.hasOwn(NOTE_COMMANDS, command)) NOTE_COMMANDS[command]!(path)
    else if (Object.hasOwn(TAB_COMMANDS, command)) TAB_COMMANDS[command]!(tabId, pane)
  })

/** Calls `rename` when the menu of one of this pane's tabs asks for it, since a name is changed in its place. */
export const followTabRenaming = (pane: PaneId, rename: (path: string) => void): (() => void) =>
  shellController.onTabContextMenuCommand((command, tabId, path) => {
    if (command === 'rename' && path && findTab(appStore.getState(), tabId)?.pane === pane) rename(path)
  })
