import {
  ANCHOR_SIDES,
  type AnchorSide,
  type BrainstormNode,
  type Point,
  type Rectangle,
} from '#shared/brainstorm/index.ts'
import { rectContainsPoint } from './rectangles.ts'

/** An end of an edge, with the direction in which the curve leaves it. */
export interface AnchorPoint extends Point {
  nx: number
  ny: number
}

export interface ConnectTarget {
  node: BrainstormNode
  side: AnchorSide
  anchor: AnchorPoint
}

/** An end is drawn to a card from so far, in units of the board. */
const CONNECT_SNAP_DISTANCE = 44

/** In pixels. A shorter movement of an edge's end is a click and no drag. */
export const EDGE_DRAG_THRESHOLD = 4

const squaredDistance = (one: Point, other: Point) => (one.x - other.x) ** 2 + (one.y - other.y) ** 2

/** The middle of a side. */
export function getAnchorPoint({ x, y, width, height }: Rectangle, side: AnchorSide): AnchorPoint {
  if (side === 'right') return { x: x + width, y: y + height / 2, nx: 1, ny: 0 }
  if (side === 'left') return { x, y: y + height / 2, nx: -1, ny: 0 }
  if (side === 'top') return { x: x + width / 2, y, nx: 0, ny: -1 }
  return { x: x + width / 2, y: y + height, nx: 0, ny: 1 }
}

export function nearestAnchorSide(card: Rectangle, point: Point): AnchorSide {
  let nearest: AnchorSide = 'right'
  let least = Infinity
  for (const side of ANCHOR_SIDES) {
    const distance = squaredDistance(getAnchorPoint(card, side), point)
    if (distance < least) [nearest, least] = [side, distance]
  }
  return nearest
}

export const nearestAnchorPoint = (card: Rectangle, point: Point): AnchorPoint =>
  getAnchorPoint(card, nearestAnchorSide(card, point))

/** A free end, which faces the other one. */
export function anchorTowards({ x, y }: Point, other: Point): AnchorPoint {
  const length = Math.hypot(other.x - x, other.y - y) || 1
  return { x, y, nx: (other.x - x) / length, ny: (other.y - y) / length }
}

/**
 * The card that an end at this point connects to: the smallest one under it, else the one with the nearest side. Frames
 * come last.
 */
export function findConnectTarget(
  point: Point,
  cards: readonly BrainstormNode[],
  excludedId?: string,
): ConnectTarget | null {
  let target: ConnectTarget | null = null
  let least = Infinity
  for (const node of cards) {
    if (node.id === excludedId) continue
    const side = nearestAnchorSide(node, point)
    const anchor = getAnchorPoint(node, side)
    const isUnder = rectContainsPoint(node, point)
    const distance = Math.sqrt(squaredDistance(anchor, point))
    if (!isUnder && distance > CONNECT_SNAP_DISTANCE) continue
    const score = (node.type === 'group' ? 100_000 : 0) + (isUnder ? node.width * node.height : 1_000_000 + distance)
    if (score < least) [target, least] = [{ node, side, anchor }, score]
  }
  return target
}
