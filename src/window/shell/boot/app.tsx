import { useEffect, type CSSProperties } from 'react'
import { displayName } from '#core/services/note-titles.ts'
import { useWorkspace } from '#core/stores/workspace-store.ts'
import { UiRoot } from '#core/ui/index.ts'
import { WindowButtons } from '../frame/window-frame.tsx'
import { MainArea } from '../router/main-area.tsx'
import { TabBar } from '../router/tab-bar.tsx'
import { Sidebar } from '../sidebar/sidebar.tsx'
import { commands, pressTabKeys } from './commands.ts'
import { useShortcuts } from './shortcuts.ts'
import '../frame/window-frame.css'

function useTitle() {
  const title = useWorkspace(({ tabs: { active }, unsaved }) =>
    active ? `${unsaved.has(active) ? '• ' : ''}${displayName(active)} - Yorv` : 'Yorv',
  )
  useEffect(() => void (document.title = title), [title])
}

export function App() {
  const open = useWorkspace((state) => state.sidebarOpen)
  const width = useWorkspace((state) => state.sidebarWidth)
  useTitle()
  useShortcuts(commands)
  useEffect(() => {
    addEventListener('keydown', pressTabKeys, true)
    return () => removeEventListener('keydown', pressTabKeys, true)
  }, [])
  return (
    <UiRoot>
      <div className={`window ${open ? '' : 'bare'}`} style={open ? ({ '--side': `${width}px` } as CSSProperties) : undefined}>
        <Sidebar />
        <TabBar />
        <MainArea />
        <WindowButtons />
      </div>
    </UiRoot>
  )
}
