import type { BrainstormNode, Point } from '#shared/brainstorm/index.ts'
import { rectCenter, rectContainsPoint } from './rectangles.ts'

/** A card that a drag moves, and where it was at its beginning. */
export interface DragMember extends Point {
  id: string
}

/** Puts the card into the smallest frame around its middle, or out of its frame. The same card when nothing changes. */
export function assignParentFrame(card: BrainstormNode, cards: readonly BrainstormNode[]): BrainstormNode {
  if (card.type === 'group') return card
  const center = rectCenter(card)
  let frame: BrainstormNode | undefined
  for (const other of cards) {
    if (other.type !== 'group' || other.id === card.id || !rectContainsPoint(other, center)) continue
    if (!frame || other.width * other.height < frame.width * frame.height) frame = other
  }
  if (card.parentFrameId === frame?.id) return card
  const { parentFrameId: _left, ...free } = card
  return frame ? { ...free, parentFrameId: frame.id } : free
}

/** The grabbed card, all others when it is a selected one, and what lies in their frames; in the order of the board. */
export function collectDragGroup(
  grabbed: BrainstormNode,
  selectedIds: readonly string[],
  cards: readonly BrainstormNode[],
): DragMember[] {
  const ids = new Set(selectedIds.includes(grabbed.id) ? selectedIds : [grabbed.id])
  for (const { id, parentFrameId } of cards) if (parentFrameId && ids.has(parentFrameId)) ids.add(id)
  return cards.filter(({ id }) => ids.has(id)).map(({ id, x, y }) => ({ id, x, y }))
}
