import { useEffect, type CSSProperties } from 'react'
import { displayName } from '#core/services/note-titles.ts'
import { uiStore, unsavedNotes } from '#core/stores/index.ts'
import { UiRoot } from '#core/ui/index.ts'
import { useActivePath } from '../active-note.ts'
import { WindowButtons } from '../frame/window-frame.tsx'
import { ProtectedItemLayer } from '../protected-items/protected-item-layer.tsx'
import { MainArea } from '../router/main-area.tsx'
import { SettingsHost } from '../overlays/settings-host.tsx'
import { TabBar } from '../router/tab-bar.tsx'
import { Sidebar } from '../sidebar/sidebar.tsx'
import { commands, pressTabKeys } from './commands.ts'
import { useShortcuts } from './shortcuts.ts'
import '../frame/window-frame.css'

function useTitle() {
  const active = useActivePath()
  const unsaved = unsavedNotes(({ paths }) => active !== null && paths.has(active))
  const title = active ? `${unsaved ? '• ' : ''}${displayName(active)} - Yorv` : 'Yorv'
  useEffect(() => void (document.title = title), [title])
}

export function App() {
  const open = !uiStore((state) => state.sidebarCollapsed)
  const width = uiStore((state) => state.sidebarWidth)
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
      <ProtectedItemLayer />
      <SettingsHost />
    </UiRoot>
  )
}
