import { bookmarksController, copyToClipboard, deletionQuestion, notesController, shellController, uiController } from '#core/controllers/index.ts'
import { fileNameOf } from '#core/models/index.ts'
import { displayName } from '#core/services/note-titles.ts'
import { exportController } from '#core/services/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, findTab, otherPane, type PaneId } from '#core/stores/index.ts'
import { splitPanesController } from './split-panes-controller.ts'

async function copy(text: string, what: string) {
  if (await copyToClipboard(text)) uiController.showToast(`File ${what} copied`, 'success')
  else uiController.showToast(`Could not copy file ${what}`, 'error')
}

async function deleteNote(path: string) {
  const name = displayName(path)
  const question = deletionQuestion('note', name)
  const mustAsk = settingsStore.getState().getSetting('files.confirmDelete')
  if (mustAsk && (await shellController.showConfirmDialog(question)) !== 1) return
  const deleted = await notesController.delete(path, { closeTabs: true, refresh: true })
  if (!deleted) uiController.showToast(`Could not delete "${name}"`, 'error')
}

/** The menu belongs to this tab, whichever is on show. */
function split(tabId: string, orientation: 'horizontal' | 'vertical') {
  appStore.getState().setActiveTab(tabId)
  splitPanesController.split(orientation, 'tab_context')
}

const exportAs = (format: 'pdf' | 'html' | 'markdown' | 'print') => (path: string) => void exportController.exportFromPath(path, format)

/** For a tab that shows a note. */
const NOTE_COMMANDS: Record<string, (path: string) => void> = {
  'show-in-finder': (path) => void shellController.showInFinder(path),
  'copy-file-path': (path) => void copy(path, 'path'),
  'copy-file-name': (path) => void copy(fileNameOf(path) || path, 'name'),
  'toggle-bookmark': (path) => void bookmarksController.toggle(path),
  'export-pdf': exportAs('pdf'),
  'export-html': exportAs('html'),
  'export-markdown': exportAs('markdown'),
  print: exportAs('print'),
  'delete-note': (path) => void deleteNote(path),
}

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

/** Answers the menu for the tabs of this pane; another one answers for its own. */
export function followTabMenu(pane: PaneId, rename: (path: string) => void): () => void {
  return shellController.onTabContextMenuCommand((command, tabId, path) => {
    if (findTab(appStore.getState(), tabId)?.pane !== pane) return
    if (path && command === 'rename') rename(path)
    else if (path && Object.hasOwn(NOTE_COMMANDS, command)) NOTE_COMMANDS[command]!(path)
    else if (Object.hasOwn(TAB_COMMANDS, command)) TAB_COMMANDS[command]!(tabId, pane)
  })
}
