import type { CSSProperties, ReactNode } from 'react'
import { formatPlannerTime, type PlannerTimeFormat } from '#core/planner/index.ts'
import {
  minutesToPixels,
  PLANNER_ITEM_LINE_HEIGHT,
  PLANNER_ITEM_PADDING,
  PLANNER_ITEM_TIME_HEIGHT,
} from '../planner-view.ts'
import styles from './item-row.module.css'

export interface PlannerItemRowProps {
  icon?: ReactNode
  /** A mark at the end of the first line. */
  corner?: ReactNode
  title: string
  start: number
  end: number
  timeFormat: PlannerTimeFormat
  /** Follows the time. */
  detail?: string
  titleOnlyWhenShort?: boolean
}

const ONE_LINE = 45
const GAP = 2

/** Returns how many lines of the title fit into an item of this length. */
function titleLines(length: number): number {
  const room = minutesToPixels(length) - GAP - PLANNER_ITEM_PADDING - PLANNER_ITEM_TIME_HEIGHT
  return Math.max(1, Math.floor(room / PLANNER_ITEM_LINE_HEIGHT))
}

/** What stands inside an item of the grid. */
export function PlannerItemRow(props: PlannerItemRowProps) {
  const { icon, corner, title, start, end, timeFormat, detail, titleOnlyWhenShort } = props
  const from = formatPlannerTime(start, timeFormat)
  const mark = corner && (
    <span className={styles.corner} aria-hidden>
      {corner}
    </span>
  )
  if (end - start < ONE_LINE)
    return (
      <span className={`${styles.row} ${styles.short}`}>
        <b>
          {icon}
          <span className="cut">
            <bdi>{title}</bdi>
            {!titleOnlyWhenShort && <small>, {from}</small>}
          </span>
          {mark}
        </b>
      </span>
    )
  return (
    <span className={styles.row} style={{ '--lines': titleLines(end - start) } as CSSProperties}>
      <b>
        {icon}
        <span className={styles.title}>{title}</span>
        {mark}
      </b>
      <small className="cut">
        {from}
        <span className={styles.until}> - {formatPlannerTime(end, timeFormat)}</span>
        {detail && (
          <span className={styles.detail}>
            <span> · </span>
            {detail}
          </span>
        )}
      </small>
    </span>
  )
}
