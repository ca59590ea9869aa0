import { Plus } from 'lucide-react'
import type { MouseEvent } from 'react'
import { fileActions } from '../file-actions.ts'
import { closeNote, openNote } from '#core/services/notes-controller.ts'
import { displayName } from '#core/services/note-titles.ts'
import { closeTab } from '#core/stores/tabs.ts'
import { useVault } from '#core/stores/vault-store.ts'
import { setTabs, useWorkspace } from '#core/stores/workspace-store.ts'
import { IconButton, showMenu, Tab, TabList } from '#core/ui/index.ts'
import { newNote } from '../boot/commands.ts'
import { useKeysOf } from '../boot/shortcuts.ts'
import { useShell } from '../shell-store.ts'
import './tab-bar.css'

function showTabMenu(event: MouseEvent, path: string) {
  event.preventDefault()
  const { open } = useWorkspace.getState().tabs
  const file = useVault.getState().index?.find(path)
  const closeAll = (paths: string[]) => setTabs((tabs) => paths.reduce(closeTab, tabs))
  const rename = () => {
    openNote(path)
    useShell.setState({ naming: path })
  }
  void showMenu(
    [
      { label: 'Close', keys: 'Ctrl+W', run: () => void closeNote(path) },
      { label: 'Close Others', disabled: open.length < 2, run: () => closeAll(open.filter((other) => other !== path)) },
      { label: 'Close All', run: () => closeAll(open) },
      ...(file ? ['line' as const, ...fileActions(file, rename).slice(2)] : []),
    ],
    event,
  )
}

export function TabBar() {
  const { open, active } = useWorkspace((state) => state.tabs)
  const unsaved = useWorkspace((state) => state.unsaved)
  const hasVault = useVault((state) => state.path !== null)
  const newNoteKeys = useKeysOf('shortcuts.newNote')
  return (
    <div className="tab-bar" data-drag-region>
      <TabList label="Open notes">
        {open.map((path) => (
          <Tab
            key={path}
            name={displayName(path)}
            chosen={path === active}
            unsaved={unsaved.has(path)}
            onChoose={() => openNote(path)}
            onClose={() => void closeNote(path)}
            onContextMenu={(event) => showTabMenu(event, path)}
          />
        ))}
      </TabList>
      {hasVault && <IconButton icon={Plus} label="New Note" keys={newNoteKeys} onClick={() => void newNote()} />}
    </div>
  )
}
