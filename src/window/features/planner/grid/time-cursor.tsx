import { useState, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { formatPlannerRange, longDayLabel } from '#core/planner/index.ts'
import { minutesToPixels, PLANNER_SNAP_MINUTES, snapToGrid } from '../planner-view.ts'
import { rangeFrom } from './planner-drag.ts'
import { usePlannerParts } from './planner-context.ts'
import styles from './grid.module.css'

/** The way of the keyboard to an empty time: arrow keys move it, and Enter opens the card for a new block there. */
export function TimeCursor() {
  const { planner, actions } = usePlannerParts()
  const { columns } = planner.dates
  const { workStart, defaultDuration, timeFormat } = planner.settings
  const today = columns.indexOf(planner.today)
  const [chosen, setChosen] = useState<{ column: number; minute: number } | null>(null)
  const { column, minute } = chosen ?? {
    column: Math.max(0, today),
    minute: today < 0 ? workStart : snapToGrid(planner.now),
  }
  const at = Math.min(column, columns.length - 1)
  const date = columns[at]!
  const range = rangeFrom(minute, defaultDuration)
  const place = `${longDayLabel(date)}, ${formatPlannerRange(range.start, range.end, timeFormat)}`

  function move(event: KeyboardEvent<HTMLElement>) {
    const forward = document.documentElement.dir === 'rtl' ? -1 : 1
    const days = { ArrowRight: forward, ArrowLeft: -forward }[event.key] ?? 0
    const steps = { ArrowDown: 1, ArrowUp: -1 }[event.key] ?? 0
    if (!days && !steps) return
    event.preventDefault()
    const next = {
      column: Math.max(0, Math.min(at + days, columns.length - 1)),
      minute: rangeFrom(range.start + steps * PLANNER_SNAP_MINUTES, defaultDuration).start,
    }
    flushSync(() => setChosen(next))
    event.currentTarget.scrollIntoView({ block: 'nearest' })
  }
  return (
    <>
      <button
        type="button"
        className={styles.cursor}
        style={{
          gridColumn: `${at + 2} / ${at + 3}`,
          top: minutesToPixels(range.start),
          height: minutesToPixels(defaultDuration),
        }}
        aria-label={`New block, ${place}`}
        onKeyDown={move}
        onClick={() => actions.openCreateCard({ date, ...range, method: 'click' })}
      >
        {formatPlannerRange(range.start, range.end, timeFormat)}
      </button>
      <span className="hidden" role="status">
        {chosen && place}
      </span>
    </>
  )
}
