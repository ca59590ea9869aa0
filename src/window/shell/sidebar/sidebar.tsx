import { ChevronsUpDown, Folder, FolderOpen, FolderPlus, FoldVertical, PanelLeftClose, PanelLeftOpen, Search, Settings, UnfoldVertical } from 'lucide-react'
import type { KeyboardEvent, PointerEvent } from 'react'
import { vaultController } from '#core/controllers/index.ts'
import { appStore, uiStore, vaultTree } from '#core/stores/index.ts'
import { Icon, IconButton, Keys, showMenu } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { prepareSettings } from '#settings/index.ts'
import { startSearch, toggleSidebar } from '../boot/commands.ts'
import { useKeysOf } from '../boot/shortcuts.ts'
import type { SidebarProps } from '../frame/areas.ts'
import { ThemeToggle } from '../frame/theme-toggle.tsx'
import { createFolder } from '../note-actions.ts'
import { useShell } from '../shell-store.ts'
import { FileTree } from './file-tree.tsx'
import { SearchPanel } from './search-panel.tsx'
import './sidebar.css'

const narrowest = 220
const widest = 480
const files = new Intl.NumberFormat()

function Section() {
  const count = vaultTree(({ index }) => index?.fileCount)
  const expandAll = () => useShell.setState({ expanded: new Set(vaultTree.getState().index?.folderPaths()) })
  return (
    <div className="section">
      <b>Structure</b>
      {count !== undefined && <span className="number">{count === 1 ? '1 file' : `${files.format(count)} files`}</span>}
      <span className="near end">
        <IconButton icon={UnfoldVertical} label="Expand all folders" onClick={expandAll} />
        <IconButton icon={FoldVertical} label="Collapse all folders" onClick={() => useShell.setState({ expanded: new Set() })} />
      </span>
    </div>
  )
}

const setWidth = (width: number) => uiStore.getState().setSidebarWidth(width)

/** Between the sidebar and the page: pulled, or moved with the arrow keys. */
function Grip() {
  const width = uiStore((state) => state.sidebarWidth)
  const sign = () => (document.documentElement.dir === 'rtl' ? -1 : 1)
  function pull(event: PointerEvent<HTMLDivElement>) {
    const grip = event.currentTarget
    const start = event.clientX
    grip.setPointerCapture(event.pointerId)
    grip.onpointermove = (move) => setWidth(width + (move.clientX - start) * sign())
    grip.onpointerup = () => (grip.onpointermove = null)
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'ArrowRight') setWidth(width + 16 * sign())
    else if (event.key === 'ArrowLeft') setWidth(width - 16 * sign())
  }
  return (
    <div
      className="grip"
      role="separator"
      aria-orientation="vertical"
      aria-label="Width of the sidebar"
      aria-valuenow={width}
      aria-valuemin={narrowest}
      aria-valuemax={widest}
      tabIndex={0}
      onPointerDown={pull}
      onDoubleClick={() => setWidth(300)}
      onKeyDown={onKeyDown}
    />
  )
}

export function Sidebar({ isMobileOverlay, onOpenSettings }: SidebarProps) {
  const open = isMobileOverlay || !uiStore((state) => state.sidebarCollapsed)
  const path = appStore((state) => state.vaultPath)
  const searching = useShell((state) => state.searching)
  const searchKeys = useKeysOf('shortcuts.findInFiles')
  const settingsKeys = useKeysOf('shortcuts.settings')
  const toggleKeys = useKeysOf('shortcuts.toggleSidebar')

  const search = path && <IconButton icon={Search} label="Search" keys={searchKeys} pressed={open && searching} onClick={startSearch} />
  if (!open)
    return (
      <aside className="sidebar closed" data-drag-region>
        <div className="tools">
          <IconButton icon={PanelLeftOpen} turns label="Show Sidebar" keys={toggleKeys} onClick={toggleSidebar} />
          {search}
        </div>
      </aside>
    )
  const newFolder = () => void createFolder().then((made) => made && useShell.setState({ renaming: made, searching: false }))
  const vaultMenu = (button: HTMLElement) =>
    void showMenu(
      [
        ...appStore
          .getState()
          .recentVaults.filter((vault) => vault !== path)
          .map((vault) => ({ label: pathBaseName(vault), icon: Folder, run: () => void vaultController.switchToVault(vault) })),
        { label: 'Open another folder…', icon: FolderOpen, run: () => void vaultController.openNewVault() },
      ],
      button,
    )
  return (
    <aside className="sidebar near-here">
      <div className="tools" data-drag-region>
        {path && <IconButton icon={FolderPlus} label="New Folder" onClick={newFolder} />}
        {search}
        <IconButton icon={PanelLeftClose} turns label="Collapse" keys={toggleKeys} onClick={toggleSidebar} />
      </div>
      {searching && path ? (
        <SearchPanel />
      ) : (
        <>
          {path && <Section />}
          <FileTree />
        </>
      )}
      <div className="foot">
        {path && (
          <button
            type="button"
            className="row"
            aria-label={`Switch vault, current: ${pathBaseName(path)}`}
            aria-haspopup="menu"
            onClick={(event) => vaultMenu(event.currentTarget)}
          >
            <Icon of={Folder} />
            <span className="cut">{pathBaseName(path)}</span>
            <Icon of={ChevronsUpDown} className="end" />
          </button>
        )}
        <div className="last">
          <ThemeToggle collapsed />
          <button type="button" className="row end to-settings" onPointerEnter={prepareSettings} onClick={onOpenSettings}>
            <Icon of={Settings} />
            <span className="hidden">Settings</span>
            <Keys>{settingsKeys}</Keys>
          </button>
        </div>
      </div>
      {!isMobileOverlay && <Grip />}
    </aside>
  )
}
