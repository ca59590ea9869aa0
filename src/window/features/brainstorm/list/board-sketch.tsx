import type { BoardSketchShapes } from './board-summaries.ts'
import styles from './list.module.css'

/** A board with a single card should not look like a wall. */
const LEAST_WIDTH = 1100
const LEAST_HEIGHT = 560
const MARGIN = 60

/** A small picture of a board: where its cards are, and what is connected. */
export function BoardSketch({ sketch }: { sketch: BoardSketchShapes | null }) {
  if (!sketch) return <div className={styles.sketch} aria-hidden />
  const { bounds, cards, edges } = sketch
  const width = Math.max(LEAST_WIDTH, bounds.width + 2 * MARGIN)
  const height = Math.max(LEAST_HEIGHT, bounds.height + 2 * MARGIN)
  const [left, top] = [bounds.x + (bounds.width - width) / 2, bounds.y + (bounds.height - height) / 2]
  return (
    <svg className={styles.sketch} viewBox={`${left} ${top} ${width} ${height}`} aria-hidden>
      {cards.map(
        ({ isFrame, ...place }, index) => isFrame && <rect key={index} className={styles.frame} rx={16} {...place} />,
      )}
      {edges.map(([from, to], index) => (
        <line key={index} x1={from.x} y1={from.y} x2={to.x} y2={to.y} />
      ))}
      {cards.map(({ isFrame, ...place }, index) => !isFrame && <rect key={index} rx={16} {...place} />)}
    </svg>
  )
}
