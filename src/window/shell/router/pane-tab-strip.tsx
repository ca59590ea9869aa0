import { ArrowLeftRight, Columns2, Plus, Rows2, X } from 'lucide-react'
import { notesController } from '#core/notes/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { appStore, type PaneId, type WorkspaceTab } from '#core/workspace/index.ts'
import { IconButton } from '#core/ui/index.ts'
import { splitPanesController } from './split-panes-controller.ts'
import { TabRow } from './tab-row.tsx'

export interface PaneTabStripProps {
  paneId: PaneId
  tabs: readonly WorkspaceTab[]
  activeTabId: string | null
  isFocused: boolean
}

function PaneButtons({ paneId }: { paneId: PaneId }) {
  const isStacked = appStore((state) => state.splitView.orientation === 'vertical')
  const { split, swap, closePane } = splitPanesController
  return (
    <div className="pane-buttons" onMouseDown={(event) => event.preventDefault()}>
      <IconButton
        icon={isStacked ? Columns2 : Rows2}
        label={isStacked ? 'Switch to a left/right split' : 'Switch to a top/bottom split'}
        onClick={() => split(isStacked ? 'horizontal' : 'vertical', 'pane_menu')}
      />
      <IconButton
        icon={ArrowLeftRight}
        className={isStacked ? 'upright' : ''}
        label="Swap panes"
        onClick={() => swap('pane_menu')}
      />
      <IconButton icon={X} className="close" label="Close this pane" onClick={() => closePane(paneId, 'pane_menu')} />
    </div>
  )
}

/** The tabs of one of two panes, with the buttons for the pane. */
export function PaneTabStrip({ paneId, tabs, activeTabId, isFocused }: PaneTabStripProps) {
  const isSplit = appStore((state) => state.splitView.enabled)
  return (
    <div className={`pane-tabs ${isFocused ? 'focused' : ''}`}>
      <TabRow
        pane={paneId}
        tabs={tabs}
        activeTabId={activeTabId}
        component="paneTabStrip"
        inSplit
        onMoveTab={(tabId, targetIndex) => splitPanesController.moveTab(tabId, paneId, 'drag', { targetIndex })}
        onOpenNote={(path) => notesController.openInPane(path, 'read', paneId, 'tab_drop')}
        className="in-pane"
      >
        <IconButton
          icon={Plus}
          label="New Tab"
          onClick={() => {
            appStore.getState().setSplitFocus(paneId)
            sendWindowEvent('yorv:new-note')
          }}
        />
      </TabRow>
      {isSplit && <PaneButtons paneId={paneId} />}
    </div>
  )
}
