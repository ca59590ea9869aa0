export type PaneDropZone = 'center' | 'right' | 'bottom'

/** How deep the edge is that splits the pane, for its width or height. */
const dropEdgeBand = (length: number): number => Math.min(160, Math.max(60, length / 4))

/** What a tab would do if it were dropped here. The right edge wins in the corner. */
export function paneDropZoneAt(
  point: { clientX: number; clientY: number },
  area: Pick<DOMRect, 'right' | 'bottom' | 'width' | 'height'>,
  canSplit: boolean,
): PaneDropZone {
  if (!canSplit) return 'center'
  if (point.clientX >= area.right - dropEdgeBand(area.width)) return 'right'
  return point.clientY >= area.bottom - dropEdgeBand(area.height) ? 'bottom' : 'center'
}
