import { brainstormBoardFile } from '#core/brainstorm/index.ts'
import {
  besideOthers,
  newEdgeId,
  newNodeId,
  type BrainstormBoard,
  type BrainstormCardInput,
  type BrainstormEdge,
  type BrainstormNode,
  type Point,
  type Rectangle,
} from '#shared/brainstorm/index.ts'
import { assignParentFrame, type DragMember } from '../geometry/frames.ts'
import { boundsOf } from '../geometry/rectangles.ts'

export const RESIZE_HANDLES = ['n', 's', 'e', 'w', 'nw', 'ne', 'sw', 'se'] as const
export type ResizeHandle = (typeof RESIZE_HANDLES)[number]

/** The smallest size that a card can get by resizing. */
const LEAST_WIDTH = 150
const LEAST_HEIGHT = 42
const FRAME_MARGIN = 44
const PASTE_OFFSET = 40

const now = () => new Date().toISOString()

const changeCards = (board: BrainstormBoard, change: (node: BrainstormNode) => BrainstormNode): BrainstormBoard => ({
  ...board,
  nodes: board.nodes.map(change),
})

/**
 * Without a place of its own, a new card lies at (120, 120). Unless the user has chosen the place, the card moves aside
 * if another one lies there.
 */
export function newCard(
  { nodes }: BrainstormBoard,
  input: BrainstormCardInput,
  { vaultPath, isPlaceChosen }: { vaultPath: string | null; isPlaceChosen: boolean },
): BrainstormNode {
  const made = brainstormBoardFile.createEmpty([{ x: 120, y: 120, ...input }], vaultPath).nodes
  const [card] = isPlaceChosen ? made : besideOthers(made, nodes)
  return assignParentFrame(card!, nodes)
}

export const withCards = (board: BrainstormBoard, ...cards: BrainstormNode[]): BrainstormBoard => ({
  ...board,
  nodes: [...board.nodes, ...cards],
})

export function withCardField(board: BrainstormBoard, id: string, field: 'title' | 'text', value: string) {
  return changeCards(board, (node) => {
    if (node.id !== id) return node
    const { [field]: _old, ...rest } = node
    // An empty title is removed, but an empty text is kept.
    return { ...rest, ...((value || field === 'text') && { [field]: value }), updatedAt: now() }
  })
}

/** Puts all cards of a drag where they began, plus a distance. */
export function withMoved(board: BrainstormBoard, members: readonly DragMember[], by: Point): BrainstormBoard {
  const starts = new Map(members.map((member) => [member.id, member]))
  const updatedAt = now()
  return changeCards(board, (node) => {
    const start = starts.get(node.id)
    return start ? { ...node, x: start.x + by.x, y: start.y + by.y, updatedAt } : node
  })
}

/** Assigns cards to the frames in which they are after a drag, except those that were dragged with their frame. */
export function withFramesAssigned(board: BrainstormBoard, movedIds: ReadonlySet<string>): BrainstormBoard {
  return changeCards(board, (node) =>
    movedIds.has(node.id) && !(node.parentFrameId && movedIds.has(node.parentFrameId))
      ? assignParentFrame(node, board.nodes)
      : node,
  )
}

/** Returns the card's new rectangle. The side opposite to the handle stays where it is. */
export function resized({ x, y, width, height }: Rectangle, handle: ResizeHandle, by: Point): Rectangle {
  const [isWest, isNorth] = [handle.includes('w'), handle.includes('n')]
  const wide = isWest || handle.includes('e') ? Math.max(LEAST_WIDTH, width + (isWest ? -by.x : by.x)) : width
  const high = isNorth || handle.includes('s') ? Math.max(LEAST_HEIGHT, height + (isNorth ? -by.y : by.y)) : height
  return { x: isWest ? x + width - wide : x, y: isNorth ? y + height - high : y, width: wide, height: high }
}

export const withBox = (board: BrainstormBoard, id: string, box: Rectangle): BrainstormBoard =>
  changeCards(board, (node) => (node.id === id ? { ...node, ...box, updatedAt: now() } : node))

/** Adds a frame around these cards. Returns null if all of them are frames themselves. */
export function framed(
  board: BrainstormBoard,
  ids: ReadonlySet<string>,
): { board: BrainstormBoard; frame: BrainstormNode } | null {
  const cards = board.nodes.filter(({ id, type }) => ids.has(id) && type !== 'group')
  if (!cards.length) return null
  const { x, y, width, height } = boundsOf(cards)
  const updatedAt = now()
  const frame: BrainstormNode = {
    id: newNodeId(),
    type: 'group',
    title: 'Frame',
    x: x - FRAME_MARGIN,
    y: y - FRAME_MARGIN,
    width: width + 2 * FRAME_MARGIN,
    height: height + 2 * FRAME_MARGIN,
    createdAt: updatedAt,
    updatedAt,
  }
  const inFrame = changeCards(board, (node) =>
    cards.includes(node) ? { ...node, parentFrameId: frame.id, updatedAt } : node,
  )
  return { board: withCards(inFrame, frame), frame }
}

/** Removes cards and their edges. Cards inside a removed frame stay. */
export function withoutCards(board: BrainstormBoard, ids: ReadonlySet<string>): BrainstormBoard {
  const isGone = (id: string | undefined) => id !== undefined && ids.has(id)
  return {
    ...board,
    nodes: board.nodes.flatMap((node) => {
      if (ids.has(node.id)) return []
      const { parentFrameId, ...free } = node
      return isGone(parentFrameId) ? free : node
    }),
    edges: board.edges.filter(({ from, to }) => !isGone(from) && !isGone(to)),
  }
}

export interface CopiedCards {
  nodes: readonly BrainstormNode[]
  edges: readonly BrainstormEdge[]
  /** The number of pastes so far. Each one lies a little further away from the original. */
  pastes: number
}

export const copyCards = ({ nodes, edges }: BrainstormBoard, ids: ReadonlySet<string>): CopiedCards => ({
  nodes: nodes.filter(({ id }) => ids.has(id)),
  edges: edges.filter(({ from, to }) => from && to && ids.has(from) && ids.has(to)),
  pastes: 0,
})

export function pastedCards({ nodes, edges, pastes }: CopiedCards): Pick<BrainstormBoard, 'nodes' | 'edges'> {
  const ids = new Map(nodes.map(({ id }) => [id, newNodeId()]))
  const offset = PASTE_OFFSET * pastes
  const createdAt = now()
  return {
    nodes: nodes.map(({ parentFrameId, ...node }) => {
      const frame = parentFrameId && ids.get(parentFrameId)
      return {
        ...node,
        id: ids.get(node.id)!,
        x: node.x + offset,
        y: node.y + offset,
        ...(frame && { parentFrameId: frame }),
        createdAt,
        updatedAt: createdAt,
      }
    }),
    edges: edges.map((edge) => ({
      ...edge,
      id: newEdgeId(),
      from: ids.get(edge.from!)!,
      to: ids.get(edge.to!)!,
      createdAt,
    })),
  }
}
