import { Plus } from 'lucide-react'
import type { MouseEvent } from 'react'
import { notesController } from '#core/controllers/index.ts'
import { displayName } from '#core/services/note-titles.ts'
import { appStore, unsavedNotes, vaultTree, type WorkspaceTab } from '#core/stores/index.ts'
import { IconButton, showMenu, Tab, TabList } from '#core/ui/index.ts'
import { newNote } from '../boot/commands.ts'
import { useKeysOf } from '../boot/shortcuts.ts'
import { fileActions } from '../file-actions.ts'
import { useShell } from '../shell-store.ts'
import './tab-bar.css'

function chooseTab({ id, path }: WorkspaceTab) {
  if (path) void notesController.confirmUserOpen(path, 'tab')
  appStore.getState().setActiveTab(id)
}

function showTabMenu(event: MouseEvent, tab: WorkspaceTab) {
  event.preventDefault()
  const { tabs, closeTab, closeOtherTabs, closeAllTabs, togglePinTab } = appStore.getState()
  const file = tab.path ? vaultTree.getState().index?.find(tab.path) : undefined
  const rename = () => {
    chooseTab(tab)
    useShell.setState({ naming: tab.path })
  }
  void showMenu(
    [
      { label: tab.pinned ? 'Unpin Tab' : 'Pin Tab', run: () => togglePinTab(tab.id) },
      { label: 'Close', keys: 'Ctrl+W', disabled: tab.pinned, run: () => closeTab(tab.id) },
      { label: 'Close Others', disabled: tabs.length < 2, run: () => closeOtherTabs(tab.id) },
      { label: 'Close All', run: () => closeAllTabs(tab.id) },
      ...(file ? ['line' as const, ...fileActions(file, rename).slice(2)] : []),
    ],
    event,
  )
}

export function TabBar() {
  const tabs = appStore((state) => state.tabs)
  const activeTabId = appStore((state) => state.activeTabId)
  const unsaved = unsavedNotes((state) => state.paths)
  const hasVault = appStore((state) => state.vaultPath !== null)
  const newNoteKeys = useKeysOf('shortcuts.newNote')
  return (
    <div className="tab-bar" data-drag-region>
      <TabList label="Open notes">
        {tabs.map((tab) => (
          <Tab
            key={tab.id}
            name={tab.path ? displayName(tab.path) : 'New Tab'}
            chosen={tab.id === activeTabId}
            unsaved={tab.path !== null && unsaved.has(tab.path)}
            onChoose={() => chooseTab(tab)}
            onClose={() => appStore.getState().closeTab(tab.id)}
            onContextMenu={(event) => showTabMenu(event, tab)}
          />
        ))}
      </TabList>
      {hasVault && <IconButton icon={Plus} label="New Note" keys={newNoteKeys} onClick={newNote} />}
    </div>
  )
}
