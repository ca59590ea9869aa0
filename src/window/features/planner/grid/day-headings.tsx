import { Lock } from 'lucide-react'
import { protectedDailyNotes } from '#core/daily-notes/index.ts'
import { weekDates, weekdayShort, weekStartDate } from '#core/planner/index.ts'
import { Icon } from '#core/ui/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { parseLocalDate } from '#shared/paths/index.ts'
import { PROTECTED_DAY } from '../planner-view.ts'
import { usePlannerParts } from './planner-context.ts'
import styles from './head.module.css'

function DayHeading({ date }: { date: string }) {
  const { planner, actions } = usePlannerParts()
  const { isDayMode, focused, today } = planner
  const isPicked = isDayMode && date === focused
  const canPick = isDayMode && !isPicked
  const view = planner.dates.loaded.includes(date) ? planner.dayOf(date) : null
  const count = view ? view.day.blocks.length + view.occurrences.length : 0
  return (
    <button
      type="button"
      aria-current={date === today ? 'date' : undefined}
      aria-pressed={isDayMode ? isPicked : undefined}
      data-tip={canPick ? 'Show this day' : 'See this day'}
      onClick={() => (canPick ? planner.focusOn(date) : actions.openDay(date))}
    >
      <span>{weekdayShort(date)}</span>
      <b>{parseLocalDate(date).getDate()}</b>
      {count > 0 && <span className="badge">{count}</span>}
    </button>
  )
}

/** In day mode any day of the week can be picked, also where weekends are hidden. */
export function DayHeadings() {
  const { isDayMode, focused, dates, settings } = usePlannerParts().planner
  const shown = isDayMode ? weekDates(weekStartDate(focused, settings.weekStart)) : dates.columns
  return (
    <div className={`${styles.days} ${isDayMode ? styles.picker : ''}`}>
      {!isDayMode && <span />}
      {shown.map((date) => (
        <DayHeading key={date} date={date} />
      ))}
    </div>
  )
}

/** Says why days with a protected note seem to be free. */
export function ProtectedDays() {
  const { isDayMode, dates } = usePlannerParts().planner
  const locked = appStore(protectedDailyNotes)
  if (!dates.columns.some((date) => locked.has(date))) return null
  return (
    <div className={`${styles.allDay} ${isDayMode ? styles.single : ''}`}>
      {!isDayMode && <span />}
      {dates.columns.map((date) => (
        <div key={date} className={styles.locked}>
          {locked.has(date) && (
            <p data-tip={isDayMode ? undefined : PROTECTED_DAY}>
              <Icon of={Lock} small />
              <span className="cut">{PROTECTED_DAY}</span>
            </p>
          )}
        </div>
      ))}
    </div>
  )
}
