import { createNote, openNote } from '#core/services/notes-controller.ts'
import { openEditors } from '#core/services/open-editors.ts'
import { closeTab, openTab, stepTab } from '#core/stores/tabs.ts'
import { useVault } from '#core/stores/vault-store.ts'
import { setTabs, useWorkspace } from '#core/stores/workspace-store.ts'
import { pathDirName } from '#shared/paths/index.ts'
import { useShell } from '../shell-store.ts'
import type { Commands } from './shortcuts.ts'

const exists = (path: string) => useVault.getState().index?.find(path) !== undefined

export const step = (by: 1 | -1) => setTabs((tabs) => stepTab(tabs, by, exists))

/** A new note stands beside the open one, and its name is written first. */
export async function newNote(folder?: string) {
  const { active } = useWorkspace.getState().tabs
  const path = await createNote(folder ?? (active && exists(active) ? pathDirName(active) : undefined))
  if (path) useShell.setState({ naming: path })
}

export const toggleSidebar = () => useWorkspace.setState((state) => ({ sidebarOpen: !state.sidebarOpen }))

export function startSearch() {
  useWorkspace.setState({ sidebarOpen: true })
  useShell.setState((state) => ({ searching: true, searchAsked: state.searchAsked + 1 }))
}

function nextTab(by: 1 | -1) {
  setTabs((tabs) => {
    const place = tabs.active ? tabs.open.indexOf(tabs.active) : 0
    const next = tabs.open[(place + by + tabs.open.length) % tabs.open.length]
    return next ? openTab(tabs, next) : tabs
  })
}

export const commands: Commands = {
  'shortcuts.newNote': () => void newNote(),
  'shortcuts.findInFiles': startSearch,
  'shortcuts.search': startSearch,
  'shortcuts.toggleSidebar': toggleSidebar,
  'shortcuts.goBack': () => step(-1),
  'shortcuts.goForward': () => step(1),
  'shortcuts.save': () => void openEditors.flush(),
}

/** Keys that every program with tabs has, and that nobody sets. */
export function pressTabKeys(event: KeyboardEvent) {
  if (!event.ctrlKey || event.altKey) return
  const { active } = useWorkspace.getState().tabs
  if (event.key === 'Tab') nextTab(event.shiftKey ? -1 : 1)
  else if (event.key.toLowerCase() === 'w' && !event.shiftKey) {
    if (active) setTabs((tabs) => closeTab(tabs, active))
  } else return
  event.preventDefault()
  event.stopPropagation()
}

export const openFromOutside = (path: string) => openNote(path, true)
