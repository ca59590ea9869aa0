export type PaneDropZone = 'center' | 'right' | 'bottom'

/** A drop this near to an edge splits the pane, as a part of its width or height. */
const dropEdgeBand = (length: number): number => Math.min(160, Math.max(60, length / 4))

/** Returns what a drop at this point does. In the corner, the right edge counts. */
export function paneDropZoneAt(
  point: { clientX: number; clientY: number },
  area: Pick<DOMRect, 'right' | 'bottom' | 'width' | 'height'>,
  canSplit: boolean,
): PaneDropZone {
  if (!canSplit) return 'center'
  if (point.clientX >= area.right - dropEdgeBand(area.width)) return 'right'
  return point.clientY >= area.bottom - dropEdgeBand(area.height) ? 'bottom' : 'center'
}
