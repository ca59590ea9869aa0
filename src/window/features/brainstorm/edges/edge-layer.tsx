import { memo, useId } from 'react'
import type { BrainstormEdge, BrainstormNode, Point } from '#shared/brainstorm/index.ts'
import { anchorTowards } from '../geometry/anchors.ts'
import { edgePath, pointOnEdgeCurve, routeBrainstormEdge } from '../geometry/edge-curve.ts'
import type { SnapGuide } from '../geometry/snapping.ts'
import type { EdgeEnd } from './edge-changes.ts'
import styles from './edges.module.css'
import type { EdgeActions, EdgePreview } from './use-edges.ts'

interface EdgeProps {
  edge: BrainstormEdge
  source: BrainstormNode | undefined
  target: BrainstormNode | undefined
  isSelected: boolean
  /** The end that is being moved, and where it is. */
  movedEnd: EdgeEnd | undefined
  movedTo: Point | undefined
  /** Prefix of the arrowheads' ids. */
  tip: string
  actions: EdgeActions
}

const Edge = memo(function Edge({ edge, source, target, isSelected, movedEnd, movedTo, tip, actions }: EdgeProps) {
  const cards = new Map([source, target].flatMap((card) => (card ? [[card.id, card]] : [])))
  const route = routeBrainstormEdge(edge, cards)
  if (!route) return null
  if (movedTo && movedEnd === 'from') route.start = anchorTowards(movedTo, route.end)
  if (movedTo && movedEnd === 'to') route.end = anchorTowards(movedTo, route.start)
  const { start, end } = route
  const path = edgePath(start, end)
  const middle = pointOnEdgeCurve(start, end, 0.5)
  return (
    <g
      className={isSelected ? styles.selected : undefined}
      data-brainstorm-edge={edge.id}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={() => actions.select(edge.id)}
      onDoubleClick={() => void actions.rename(edge)}
    >
      <path className={styles.hit} d={path} />
      {isSelected &&
        (['from', 'to'] as const).map((which) => {
          const { x, y } = which === 'from' ? start : end
          return (
            <circle
              key={which}
              className={styles.end}
              cx={x}
              cy={y}
              r={7}
              onPointerDown={(event) => actions.pressEnd(event, edge, which)}
            />
          )
        })}
      <path className={styles.line} d={path} markerEnd={`url(#${tip}${isSelected ? '-selected' : ''})`} />
      {edge.label && (
        // Clear of the button.
        <text x={middle.x} y={middle.y - (isSelected ? 15 : 8)}>
          {edge.label}
        </text>
      )}
      {isSelected && (
        <g
          className={styles.remove}
          transform={`translate(${middle.x} ${middle.y})`}
          onClick={(event) => {
            event.stopPropagation()
            // The second click of two on the line, which has only just got its button.
            if (event.detail === 1) actions.remove(edge.id)
          }}
        >
          <title>Delete connection</title>
          <circle r={10} />
          <path d="M-3-3 3 3M3-3-3 3" />
        </g>
      )}
    </g>
  )
})

/** Joins all guides on the same line, since a large board would have more than a hundred. */
function joinGuides(guides: readonly SnapGuide[]): SnapGuide[] {
  const lines = new Map<string, SnapGuide>()
  for (const guide of guides) {
    const key = guide.axis + guide.pos
    const { start, end } = lines.get(key) ?? guide
    lines.set(key, { ...guide, start: Math.min(start, guide.start), end: Math.max(end, guide.end) })
  }
  return [...lines.values()]
}

interface EdgeLayerProps {
  edges: readonly BrainstormEdge[]
  cards: ReadonlyMap<string, BrainstormNode>
  selectedId: string | null
  preview: EdgePreview | null
  guides: readonly SnapGuide[]
  actions: EdgeActions
}

/** Lies over the cards and lets the pointer through, except on edges. */
export const EdgeLayer = memo(function EdgeLayer(props: EdgeLayerProps) {
  const { edges, cards, selectedId, preview, guides, actions } = props
  const tip = useId()
  const moved = preview && 'edgeId' in preview ? preview : null
  const drawn = preview && 'start' in preview ? preview : null
  return (
    <svg className={styles.edges}>
      <defs>
        {['', '-selected'].map((suffix) => (
          <marker
            key={suffix}
            id={tip + suffix}
            className={suffix ? styles.selectedTip : styles.tip}
            viewBox="0 0 10 10"
            refX="8"
            refY="5"
            markerWidth={suffix ? 6 : 4.5}
            markerHeight={suffix ? 6 : 4.5}
            orient="auto"
          >
            <path d="M 0 0 L 10 5 L 0 10 z" />
          </marker>
        ))}
      </defs>
      {edges.map((edge) => (
        <Edge
          key={edge.id}
          edge={edge}
          source={edge.from ? cards.get(edge.from) : undefined}
          target={edge.to ? cards.get(edge.to) : undefined}
          isSelected={edge.id === selectedId}
          movedEnd={edge.id === moved?.edgeId ? moved.end : undefined}
          movedTo={edge.id === moved?.edgeId ? moved.point : undefined}
          tip={tip}
          actions={actions}
        />
      ))}
      {drawn && (
        <path
          className={styles.drawn}
          d={edgePath(drawn.start, { ...drawn.point, nx: -drawn.start.nx, ny: -drawn.start.ny })}
        />
      )}
      {joinGuides(guides).map(({ axis, pos, start, end }, index) => (
        <path
          key={index}
          className={styles.guide}
          d={axis === 'x' ? `M${pos} ${start}V${end}` : `M${start} ${pos}H${end}`}
        />
      ))}
    </svg>
  )
})
