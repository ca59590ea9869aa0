import { useRef, useState, type DragEvent } from 'react'
import { appStore, tabsOfPane, type PaneId } from '#core/workspace/index.ts'
import { paneDropZoneAt, type PaneDropZone } from './pane-drop-zone.ts'
import { splitPanesController } from './split-panes-controller.ts'

const LABELS = { center: 'Move here', right: 'Split right', bottom: 'Split down' } as const
const ORIENTATIONS = { right: 'horizontal', bottom: 'vertical' } as const

export interface PaneDropOverlayProps {
  paneId: PaneId
  /** The height of the pane's tabs, which the overlay must not cover. */
  topOffset: number
}

/** Lies over a pane while a tab is dragged, and takes the drop. */
export function PaneDropOverlay({ paneId, topOffset }: PaneDropOverlayProps) {
  const dragged = appStore((state) => state.draggingTab)
  const canSplit = appStore(
    ({ splitView, tabs, draggingTab }) =>
      !splitView.enabled && draggingTab !== null && tabsOfPane(tabs, draggingTab.pane).length > 1,
  )
  const overlay = useRef<HTMLDivElement>(null)
  const [zone, setZone] = useState<PaneDropZone | null>(null)
  if (!dragged || (!canSplit && dragged.pane === paneId)) return null

  const zoneAt = (event: DragEvent): PaneDropZone =>
    overlay.current ? paneDropZoneAt(event, overlay.current.getBoundingClientRect(), canSplit) : 'center'

  return (
    <div
      ref={overlay}
      className="pane-drop"
      style={{ top: topOffset }}
      onDragEnter={(event) => event.preventDefault()}
      onDragOver={(event) => {
        event.preventDefault()
        event.dataTransfer.dropEffect = 'move'
        setZone(zoneAt(event))
      }}
      onDragLeave={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setZone(null)
      }}
      onDrop={(event) => {
        event.preventDefault()
        event.stopPropagation()
        const target = zoneAt(event)
        setZone(null)
        if (target === 'center') splitPanesController.moveTab(dragged.tabId, paneId, 'drag')
        else splitPanesController.moveTab(dragged.tabId, 'secondary', 'drag', { orientation: ORIENTATIONS[target] })
        appStore.getState().setDraggingTab(null)
      }}
    >
      {zone && <div className={`drop-zone ${zone}`}>{LABELS[zone]}</div>}
    </div>
  )
}
