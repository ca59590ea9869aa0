import {
  newEdgeId,
  type AnchorSide,
  type BrainstormBoard,
  type BrainstormEdge,
  type Point,
} from '#shared/brainstorm/index.ts'
import { findConnectTarget, type ConnectTarget } from '../geometry/anchors.ts'

export type EdgeEnd = 'from' | 'to'

const otherEnd = (end: EdgeEnd): EdgeEnd => (end === 'from' ? 'to' : 'from')

/** The card that a moved end would join at this point. No edge joins a card to itself. */
export const targetOfEnd = (board: BrainstormBoard, edge: BrainstormEdge, end: EdgeEnd, point: Point) =>
  findConnectTarget(point, board.nodes, edge[otherEnd(end)])

const isPairTaken = ({ edges }: BrainstormBoard, { id, from, to }: BrainstormEdge) =>
  edges.some((edge) => edge.id !== id && edge.from === from && edge.to === to)

/** A new edge between two cards; null if there is one in this direction. */
export function edgeBetween(
  board: BrainstormBoard,
  from: string,
  fromAnchor: AnchorSide,
  { node, side }: ConnectTarget,
): BrainstormEdge | null {
  const createdAt = new Date().toISOString()
  const edge = { id: newEdgeId(), from, to: node.id, fromAnchor, toAnchor: side, createdAt }
  return isPairTaken(board, edge) ? null : edge
}

/** Joins an end to the card at the point, or leaves it free there. An edge that would repeat another stays as it is. */
export function withEndAt(board: BrainstormBoard, edgeId: string, end: EdgeEnd, point: Point): BrainstormBoard {
  const edge = board.edges.find(({ id }) => id === edgeId)
  if (!edge) return board
  const target = targetOfEnd(board, edge, end, point)
  const { [end]: _card, [`${end}Point` as const]: _point, [`${end}Anchor` as const]: _anchor, ...rest } = edge
  const moved: BrainstormEdge = target
    ? { ...rest, [end]: target.node.id, [`${end}Anchor`]: target.side }
    : { ...rest, [`${end}Point`]: point }
  if (moved.from && moved.to && isPairTaken(board, moved)) return board
  return { ...board, edges: board.edges.map((other) => (other === edge ? moved : other)) }
}

/** Blank text removes the label. */
export function withLabel(board: BrainstormBoard, edgeId: string, text: string): BrainstormBoard {
  const label = text.trim()
  const edges = board.edges.map((edge) => {
    if (edge.id !== edgeId) return edge
    const { label: _old, ...rest } = edge
    return label ? { ...rest, label } : rest
  })
  return { ...board, edges }
}

export const withoutEdge = (board: BrainstormBoard, edgeId: string): BrainstormBoard => ({
  ...board,
  edges: board.edges.filter(({ id }) => id !== edgeId),
})
