import type { AnchorSide, BrainstormEdge, BrainstormNode, Point } from '#shared/brainstorm/index.ts'
import { anchorTowards, getAnchorPoint, nearestAnchorPoint, type AnchorPoint } from './anchors.ts'
import { rectCenter } from './rectangles.ts'

const LONGEST_BEND = 120

export interface EdgeRoute {
  start: AnchorPoint
  end: AnchorPoint
}

/** Returns where an edge begins and ends, or null if one of its ends is missing. */
export function routeBrainstormEdge(
  { from, to, fromPoint, toPoint, fromAnchor, toAnchor }: BrainstormEdge,
  cards: ReadonlyMap<string, BrainstormNode>,
): EdgeRoute | null {
  const [source, target] = [from && cards.get(from), to && cards.get(to)]
  const attach = (card: BrainstormNode, side: AnchorSide | undefined, other: Point) =>
    side ? getAnchorPoint(card, side) : nearestAnchorPoint(card, other)
  const [startOf, endOf] = [source ? rectCenter(source) : fromPoint, target ? rectCenter(target) : toPoint]
  if (!startOf || !endOf) return null
  if (source) {
    const start = attach(source, fromAnchor, endOf)
    return { start, end: target ? attach(target, toAnchor, startOf) : anchorTowards(endOf, start) }
  }
  const end = target ? attach(target, toAnchor, startOf) : anchorTowards(endOf, startOf)
  return { start: anchorTowards(startOf, end), end }
}

function edgeControlPoints(start: AnchorPoint, end: AnchorPoint): { c1: Point; c2: Point } {
  const bend = Math.min(Math.hypot(end.x - start.x, end.y - start.y) / 2, LONGEST_BEND)
  return {
    c1: { x: start.x + bend * start.nx, y: start.y + bend * start.ny },
    c2: { x: end.x + bend * end.nx, y: end.y + bend * end.ny },
  }
}

/** `t` runs from 0 to 1. */
export function pointOnEdgeCurve(start: AnchorPoint, end: AnchorPoint, t: number): Point {
  const { c1, c2 } = edgeControlPoints(start, end)
  const left = 1 - t
  const at = (axis: 'x' | 'y') =>
    left ** 3 * start[axis] + 3 * left ** 2 * t * c1[axis] + 3 * left * t ** 2 * c2[axis] + t ** 3 * end[axis]
  return { x: at('x'), y: at('y') }
}

export function edgePath(start: AnchorPoint, end: AnchorPoint): string {
  const { c1, c2 } = edgeControlPoints(start, end)
  return `M ${start.x} ${start.y} C ${c1.x} ${c1.y}, ${c2.x} ${c2.y}, ${end.x} ${end.y}`
}
