import {
  Bookmark,
  FilePlus,
  FolderPlus,
  House,
  MessageSquare,
  PanelLeftClose,
  PanelLeftOpen,
  Search,
  Settings,
  Zap,
} from 'lucide-react'
import { useEffect } from 'react'
import { appStore, dashboardController, navigationController, uiController, uiStore } from '#core/workspace/index.ts'
import { tagsController } from '#core/tags/index.ts'
import { useTranslation } from '#core/language/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { hasOverlay } from '#core/registry/overlays.ts'
import { sidebarPanels } from '#core/registry/views.ts'
import { AppLogo, Icon, IconButton, Keys } from '#core/ui/index.ts'
import { settingsModal } from '#settings/index.ts'
import { useKeysOf } from '#core/settings/index.ts'
import { toggleSidebar } from '../actions.ts'
import { showSection, useShell, type SidebarSection } from '../shell-store.ts'
import { ThemeToggle } from './theme-toggle.tsx'
import { BookmarksPanel } from './bookmarks-panel.tsx'
import { DrawerFooter, SidebarSectionPicker } from './drawer-parts.tsx'
import { EntrySheets } from './entry-sheets.tsx'
import { FolderIconLayer } from './folder-icon-dialog.tsx'
import { WidthGrip } from './grips.tsx'
import { LifecycleBucketSwitcher } from './lifecycle-bucket-switcher.tsx'
import { resetSidebar } from './sidebar-store.ts'
import { StructureSection } from './structure-section.tsx'
import { createFolder, createNote } from './tree-actions.ts'
import { followTreeMenus } from './tree-menu-commands.ts'
import { VaultSwitcher } from './vault-switcher.tsx'
import './sidebar.css'

interface SidebarProps {
  /** The sidebar is in the drawer of a narrow window. */
  isDrawer?: boolean
  /** The sidebar is in the drawer of the phone. */
  isMobileOverlay?: boolean
  /** Called when the user opens something from the drawer, which then closes. */
  onMobileNavigate?(): void
  onQuickCapture(): void
  onOpenSettings(): void
  onOpenFeedback(): void
}

function openDashboard() {
  navigationController.openDashboard()
  dashboardController.entered('sidebar')
}

/** Shows the section, or the files if it is shown already. */
const toggleSection = (section: SidebarSection) =>
  showSection(useShell.getState().section === section ? 'files' : section)

const showInSidebar = (section: SidebarSection) => {
  uiController.setSidebarCollapsed(false)
  showSection(section)
}

function Header({ inDrawer }: { inDrawer?: boolean }) {
  const { t } = useTranslation('sidebar')
  const { t: common } = useTranslation('common')
  const section = useShell((state) => state.section)
  const dashboardKeys = useKeysOf('shortcuts.dashboard')
  const searchKeys = useKeysOf('shortcuts.findInFiles')
  const toggleKeys = useKeysOf('shortcuts.toggleSidebar')
  const newFolder = <IconButton icon={FolderPlus} label={t('newFolder')} onClick={() => void createFolder()} />
  if (inDrawer) return <div className="tools">{newFolder}</div>
  return (
    <div className="tools" data-drag-region>
      <IconButton icon={House} label={t('goToDashboard')} keys={dashboardKeys} onClick={openDashboard} />
      {newFolder}
      <IconButton
        icon={Bookmark}
        className="to-bookmarks"
        label={t('bookmarks')}
        pressed={section === 'bookmarks'}
        onClick={() => toggleSection('bookmarks')}
      />
      {sidebarPanels.find('search') && (
        <IconButton
          icon={Search}
          label={t('searchFiles')}
          keys={searchKeys}
          pressed={section === 'search'}
          data-search-toggle
          onClick={() => toggleSection('search')}
        />
      )}
      <IconButton icon={PanelLeftClose} turns label={common('collapse')} keys={toggleKeys} onClick={toggleSidebar} />
    </div>
  )
}

/** The narrow column with buttons that replaces a collapsed sidebar. */
function Rail({ onQuickCapture, onOpenSettings, onOpenFeedback }: SidebarProps) {
  const { t } = useTranslation('sidebar')
  const { t: common } = useTranslation('common')
  const toggleKeys = useKeysOf('shortcuts.toggleSidebar')
  const noteKeys = useKeysOf('shortcuts.newNote')
  const captureKeys = useKeysOf('shortcuts.quickCapture')
  const searchKeys = useKeysOf('shortcuts.findInFiles')
  const settingsKeys = useKeysOf('shortcuts.settings')
  return (
    <aside className="shell-sidebar closed" data-drag-region>
      <button
        type="button"
        className="to-expand"
        aria-label={t('expandSidebar')}
        data-tip={t('expandSidebar')}
        data-keys={toggleKeys}
        onClick={toggleSidebar}
      >
        <AppLogo size={24} />
      </button>
      <IconButton icon={PanelLeftOpen} turns label={t('expandSidebar')} keys={toggleKeys} onClick={toggleSidebar} />
      <IconButton icon={FilePlus} label={t('newNote')} keys={noteKeys} onClick={() => void createNote()} />
      {hasOverlay('quick-capture') && (
        <IconButton icon={Zap} label={t('quickCapture')} keys={captureKeys} onClick={onQuickCapture} />
      )}
      <IconButton icon={Bookmark} label={t('bookmarks')} onClick={() => showInSidebar('bookmarks')} />
      {sidebarPanels.find('search') && (
        <IconButton icon={Search} label={t('searchFiles')} keys={searchKeys} onClick={() => showInSidebar('search')} />
      )}
      <span className="free" />
      <IconButton
        icon={Settings}
        label={common('settings')}
        keys={settingsKeys}
        onPointerEnter={() => void settingsModal.load()}
        onClick={onOpenSettings}
      />
      {hasOverlay('feedback') && (
        <IconButton icon={MessageSquare} label={common('feedback')} onClick={onOpenFeedback} />
      )}
      <ThemeToggle collapsed />
    </aside>
  )
}

function Footer({ onOpenSettings, onOpenFeedback }: SidebarProps) {
  const { t } = useTranslation('common')
  const settingsKeys = useKeysOf('shortcuts.settings')
  return (
    <div className="foot">
      <LifecycleBucketSwitcher dense />
      <VaultSwitcher />
      <div className="last">
        <ThemeToggle collapsed />
        {hasOverlay('feedback') && <IconButton icon={MessageSquare} label={t('feedback')} onClick={onOpenFeedback} />}
        <button
          type="button"
          className="row end to-settings"
          onPointerEnter={() => void settingsModal.load()}
          onClick={onOpenSettings}
        >
          <Icon of={Settings} />
          <span className="hidden">{t('settings')}</span>
          {!isNativeMobile() && <Keys>{settingsKeys}</Keys>}
        </button>
      </div>
    </div>
  )
}

const showFiles = () => showSection('files')

function Section({ inDrawer }: { inDrawer?: boolean }) {
  const section = useShell((state) => state.section)
  const searchAsked = useShell((state) => state.searchAsked)
  if (section === 'bookmarks') return <BookmarksPanel />
  const panel = sidebarPanels.find(section)
  if (panel) {
    return (
      <div className="sidebar-panel" data-tour-target={panel.id}>
        <panel.View asked={searchAsked} onClose={showFiles} />
      </div>
    )
  }
  return <StructureSection inDrawer={inDrawer} />
}

/** Counts the tags again when the number of notes changes. */
function useFreshTags(): void {
  const count = appStore((state) => state.notes.length)
  useEffect(() => tagsController.refreshSoon(), [count])
}

export function Sidebar(props: SidebarProps) {
  const { isDrawer, isMobileOverlay: inDrawer, onMobileNavigate, onOpenSettings, onOpenFeedback } = props
  const isCollapsed = uiStore((state) => state.sidebarCollapsed) && !inDrawer && !isDrawer
  const vaultPath = appStore((state) => state.vaultPath)
  const section = useShell((state) => state.section)
  useFreshTags()
  useEffect(followTreeMenus, [])
  useEffect(
    () => () => {
      // A hidden sidebar keeps its state. A drawer and another vault start with a fresh one.
      if (inDrawer || appStore.getState().vaultPath !== vaultPath) resetSidebar()
    },
    [inDrawer, vaultPath],
  )

  return (
    <>
      {isCollapsed ? (
        <Rail {...props} />
      ) : (
        <aside className="shell-sidebar near-here">
          <Header inDrawer={inDrawer} />
          <Section inDrawer={inDrawer} />
          {inDrawer ? (
            <>
              <SidebarSectionPicker value={section} onChange={showSection} />
              <DrawerFooter
                onOpenSettings={onOpenSettings}
                onOpenFeedback={onOpenFeedback}
                onCloseDrawer={onMobileNavigate}
              />
            </>
          ) : (
            <>
              <Footer {...props} />
              {!isDrawer && <WidthGrip />}
            </>
          )}
        </aside>
      )}
      <FolderIconLayer />
      {isNativeMobile() && <EntrySheets />}
    </>
  )
}
