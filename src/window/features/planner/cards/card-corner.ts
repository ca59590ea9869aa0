import type { Spot } from '#core/ui/parts/place.ts'
import { PLANNER_CARD_MARGIN, PLANNER_CARD_WIDTH } from '../planner-view.ts'

/** Beside the anchor, where there is room, and inside the window. */
export function cardCorner(anchor: Spot, height: number, room: { width: number; height: number }) {
  const margin = PLANNER_CARD_MARGIN
  const width = Math.min(PLANNER_CARD_WIDTH, room.width - 2 * margin)
  let left = anchor.right + margin
  if (left + width > room.width - margin) left = anchor.left - margin - width
  if (left < margin) left = Math.max(margin, (room.width - width) / 2)
  const lowest = Math.max(margin, room.height - height - margin)
  return { left, top: Math.min(Math.max(margin, anchor.top - 8), lowest) }
}
