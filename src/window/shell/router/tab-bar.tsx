import { Plus } from 'lucide-react'
import { isMacPlatform } from '#core/platform/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { appStore, shownTabOf } from '#core/workspace/index.ts'
import { IconButton } from '#core/ui/index.ts'
import { formatShortcut } from '#shared/settings/index.ts'
import { notesController } from '#core/notes/index.ts'
import { TabRow } from './tab-row.tsx'

function moveTab(tabId: string, index: number) {
  const { tabs, reorderTabs } = appStore.getState()
  reorderTabs(
    tabs.findIndex(({ id }) => id === tabId),
    index,
  )
}

const openNote = (path: string) => notesController.open(path, 'read', true, 'tab')

/** The open notes of a window with one pane, in its title bar. */
export function TabBar() {
  const tabs = appStore((state) => state.tabs)
  const activeTabId = appStore((state) => shownTabOf(state)?.id ?? null)
  const hasVault = appStore((state) => state.vaultPath !== null)
  return (
    <div className="tab-bar" data-testid="desktop-tab-bar" data-drag-region>
      <TabRow
        pane="primary"
        tabs={tabs}
        activeTabId={activeTabId}
        component="tabBar"
        inSplit={false}
        onMoveTab={moveTab}
        onOpenNote={openNote}
        className="in-title"
      >
        {hasVault && (
          <IconButton
            icon={Plus}
            label="New Note"
            keys={formatShortcut('mod+n', isMacPlatform())}
            onClick={() => sendWindowEvent('yorv:new-note')}
          />
        )}
      </TabRow>
    </div>
  )
}
