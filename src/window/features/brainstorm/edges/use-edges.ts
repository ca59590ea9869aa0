import { useMemo, useState, type PointerEvent as PressEvent } from 'react'
import { brainstormController } from '#core/brainstorm/index.ts'
import type { AnchorSide, BrainstormEdge, BrainstormNode, Point } from '#shared/brainstorm/index.ts'
import { askText } from '#core/ui/index.ts'
import { followPointer } from '#core/ui/parts/follow-pointer.ts'
import type { BoardDocument } from '../document/board-document.ts'
import { EDGE_DRAG_THRESHOLD, findConnectTarget, getAnchorPoint, type AnchorPoint } from '../geometry/anchors.ts'
import type { BoardTool } from '../tools.ts'
import { edgeBetween, targetOfEnd, withEndAt, withLabel, withoutEdge, type EdgeEnd } from './edge-changes.ts'

/** What the board's editor lends to its edges. Has to stay the same object, or all edges are rendered again. */
export interface EdgeHost {
  document: BoardDocument
  /** The point of the board under the pointer. */
  toBoard(pointer: { clientX: number; clientY: number }): Point
  /** Clears the selection of cards, unless it is to stay. */
  selectEdge(id: string | null, keepsCards?: boolean): void
  setTool(tool: BoardTool): void
}

/** An edge that is being drawn, or the end of one that is being moved. */
export type EdgePreview = { start: AnchorPoint; point: Point } | { edgeId: string; end: EdgeEnd; point: Point }

export interface EdgeActions {
  select(id: string): void
  rename(edge: BrainstormEdge): Promise<void>
  remove(id: string): void
  pressEnd(press: PressEvent<SVGElement>, edge: BrainstormEdge, end: EdgeEnd): void
}

function createActions(host: EdgeHost, setPreview: (preview: EdgePreview | null) => void) {
  const { document, toBoard, selectEdge, setTool } = host

  /** For a press on a card's connect handle. */
  function startConnecting(press: PressEvent<HTMLElement>, source: BrainstormNode, side: AnchorSide): void {
    press.stopPropagation()
    if (press.button !== 0) return
    const start = getAnchorPoint(source, side)
    const targetAt = (point: Point) => findConnectTarget(point, document.board.nodes, source.id)
    let point = toBoard(press)
    setTool('connect')
    setPreview({ start, point })
    followPointer(
      press,
      (event) => {
        point = toBoard(event)
        setPreview({ start, point: targetAt(point)?.anchor ?? point })
      },
      (how) => {
        setPreview(null)
        if (how === 'escaped') return
        const target = targetAt(point)
        const isThere = document.board.nodes.some(({ id }) => id === source.id)
        const edge = target && isThere && edgeBetween(document.board, source.id, side, target)
        if (!edge) return
        document.update((board) => ({ ...board, edges: [...board.edges, edge] }))
        selectEdge(edge.id, true)
        setTool('select')
        brainstormController.edgeCreated(source.type, target.node.type)
      },
    )
  }

  const actions: EdgeActions = {
    select: (id) => selectEdge(id),
    async rename({ id, label }) {
      const text = await askText({ title: 'Name this relationship', value: label, mayBeEmpty: true })
      if (text !== null) document.update((board) => withLabel(board, id, text))
    },
    remove(id) {
      document.update((board) => withoutEdge(board, id))
      selectEdge(null, true)
    },
    pressEnd(press, edge, end) {
      press.stopPropagation()
      selectEdge(edge.id)
      let point: Point | null = null
      const { clientX, clientY } = press
      followPointer(
        press,
        (event) => {
          // A click on the handle leaves the end where it is.
          const isMoved = Math.hypot(event.clientX - clientX, event.clientY - clientY) > EDGE_DRAG_THRESHOLD
          point = isMoved ? toBoard(event) : null
          const target = point && targetOfEnd(document.board, edge, end, point)
          setPreview(point && { edgeId: edge.id, end, point: target?.anchor ?? point })
        },
        (how) => {
          setPreview(null)
          const dropped = point
          if (dropped && how !== 'escaped') document.update((board) => withEndAt(board, edge.id, end, dropped))
        },
      )
    },
  }
  return { actions, startConnecting }
}

/** Drawing, moving, naming and removing the edges of a board. The results are for `EdgeLayer` and the cards' handles. */
export function useEdges(host: EdgeHost) {
  const [preview, setPreview] = useState<EdgePreview | null>(null)
  const operations = useMemo(() => createActions(host, setPreview), [host])
  return { preview, ...operations }
}
