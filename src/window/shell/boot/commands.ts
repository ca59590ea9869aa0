import { uiController } from '#core/controllers/index.ts'
import { openEditorRegistry } from '#core/services/index.ts'
import { appStore, tabsOfPane } from '#core/stores/index.ts'
import { pathDirName } from '#shared/paths/index.ts'
import { activePath } from '../active-note.ts'
import { createNote } from '../note-actions.ts'
import { openSettings } from '../overlays/settings-host.tsx'
import { useShell } from '../shell-store.ts'
import type { Commands } from './shortcuts.ts'

/** A new note goes into the folder of the open one. */
export function newNote() {
  const path = activePath()
  void createNote(path ? pathDirName(path) : undefined)
}

export const toggleSidebar = () => uiController.toggleSidebar()

export function startSearch() {
  uiController.setSidebarCollapsed(false)
  useShell.setState((state) => ({ searching: true, searchAsked: state.searchAsked + 1 }))
}

function nextTab(by: 1 | -1) {
  const { tabs, activeTabId, setActiveTab } = appStore.getState()
  const all = tabsOfPane(tabs, 'primary')
  const next = all[(all.findIndex(({ id }) => id === activeTabId) + by + all.length) % all.length]
  if (next) setActiveTab(next.id)
}

export const saveAll = () => openEditorRegistry.flush().then(
  () => true,
  () => false,
)

export const commands: Commands = {
  'shortcuts.newNote': newNote,
  'shortcuts.findInFiles': startSearch,
  'shortcuts.search': startSearch,
  'shortcuts.toggleSidebar': toggleSidebar,
  'shortcuts.goBack': () => appStore.getState().navigateBack(),
  'shortcuts.goForward': () => appStore.getState().navigateForward(),
  'shortcuts.settings': () => openSettings(),
  'shortcuts.save': () => void saveAll(),
}

/** Keys that every program with tabs has, and that nobody sets. */
export function pressTabKeys(event: KeyboardEvent) {
  if (!event.ctrlKey || event.altKey) return
  const { activeTabId, closeTab } = appStore.getState()
  if (event.key === 'Tab') nextTab(event.shiftKey ? -1 : 1)
  else if (event.key.toLowerCase() === 'w' && !event.shiftKey) {
    if (activeTabId) closeTab(activeTabId)
  } else return
  event.preventDefault()
  event.stopPropagation()
}
