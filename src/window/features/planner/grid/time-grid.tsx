import { hourLabel } from '#core/planner/index.ts'
import { minutesToPixels } from '../planner-view.ts'
import { DayColumn } from './day-column.tsx'
import { TimeCursor } from './time-cursor.tsx'
import { usePlannerParts } from './planner-context.ts'
import styles from './grid.module.css'

const HOURS = Array.from({ length: 23 }, (_, at) => at + 1)

export function TimeGrid() {
  const { planner, drag } = usePlannerParts()
  return (
    <div className={styles.grid} onPointerDown={drag.pressGrid}>
      <div className={styles.gutter} aria-hidden>
        {HOURS.map((hour) => (
          <time key={hour} style={{ top: minutesToPixels(hour * 60) }}>
            {hourLabel(hour, planner.settings.timeFormat)}
          </time>
        ))}
      </div>
      <TimeCursor />
      {planner.dates.columns.map((date) => (
        <DayColumn key={date} view={planner.dayOf(date)} now={date === planner.today ? planner.now : null} />
      ))}
    </div>
  )
}
