import type { BrainstormNode, Rectangle } from '#shared/brainstorm/index.ts'

/** Drawn while a card is aligned with others: upright at an x, or level at a y. */
export interface SnapGuide {
  axis: 'x' | 'y'
  pos: number
  start: number
  end: number
}

export interface SnapResult {
  snapX: number | null
  snapY: number | null
  guides: SnapGuide[]
}

/** In units of the board. */
const ALIGN_SNAP_DISTANCE = 6

const PARTS = [0, 0.5, 1] as const

/** How far the box has to move for its start, middle or end to meet one of another card; null when all are far. */
function shiftAlong(axis: 'x' | 'y', size: 'width' | 'height', box: Rectangle, others: readonly Rectangle[]) {
  let shift: number | null = null
  let least = Infinity
  for (const other of others) {
    for (const part of PARTS) {
      const line = box[axis] + box[size] * part
      for (const otherPart of PARTS) {
        const gap = other[axis] + other[size] * otherPart - line
        if (Math.abs(gap) < least) [shift, least] = [gap, Math.abs(gap)]
      }
    }
  }
  return least <= ALIGN_SNAP_DISTANCE ? shift : null
}

function guidesAlong(axis: 'x' | 'y', box: Rectangle, others: readonly Rectangle[]): SnapGuide[] {
  const [size, across, breadth] =
    axis === 'x' ? (['width', 'y', 'height'] as const) : (['height', 'x', 'width'] as const)
  const guides: SnapGuide[] = []
  for (const other of others) {
    for (const part of PARTS) {
      const line = box[axis] + box[size] * part
      for (const otherPart of PARTS) {
        const pos = other[axis] + other[size] * otherPart
        if (Math.abs(pos - line) >= 1) continue
        const start = Math.min(box[across], other[across])
        const end = Math.max(box[across] + box[breadth], other[across] + other[breadth])
        guides.push({ axis, pos, start, end })
      }
    }
  }
  return guides
}

/** Aligns a dragged card with those that do not move. */
export function snapNodePosition(
  movingIds: ReadonlySet<string>,
  box: Rectangle,
  cards: readonly BrainstormNode[],
): SnapResult {
  const others = cards.filter(({ id }) => !movingIds.has(id))
  const [shiftX, shiftY] = [shiftAlong('x', 'width', box, others), shiftAlong('y', 'height', box, others)]
  const snapped = { ...box, x: box.x + (shiftX ?? 0), y: box.y + (shiftY ?? 0) }
  return {
    snapX: shiftX === null ? null : snapped.x,
    snapY: shiftY === null ? null : snapped.y,
    guides: [...guidesAlong('x', snapped, others), ...guidesAlong('y', snapped, others)],
  }
}
