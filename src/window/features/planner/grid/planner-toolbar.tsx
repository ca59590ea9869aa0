import { ChartNoAxesColumn, ChevronLeft, ChevronRight, Printer, RefreshCw, SlidersHorizontal } from 'lucide-react'
import { isNativeMobile } from '#core/platform/index.ts'
import { longDayLabel, plannerController, weekRangeLabel } from '#core/planner/index.ts'
import { Button, IconButton, Segments } from '#core/ui/index.ts'
import { addDaysToDate } from '#shared/paths/index.ts'
import { formatMinutesAgo } from '../planner-view.ts'
import { printWeek } from '../print/print-week.ts'
import { usePlannerParts } from './planner-context.ts'
import styles from './toolbar.module.css'

function RefreshButton() {
  const { planner } = usePlannerParts()
  const { connected, failed, fetchedAt } = planner.calendar
  if (!connected || !planner.settings.showCalendarEvents) return null
  const age = fetchedAt === null ? '' : formatMinutesAgo(fetchedAt)
  const tip = [failed && "Couldn't reach Google Calendar.", age && `Events updated ${age}.`, 'Refresh']
  return (
    <>
      <IconButton
        icon={RefreshCw}
        label="Refresh Google Calendar"
        data-tip={tip.filter(Boolean).join(' ')}
        className={planner.isCalendarBusy ? styles.busy : ''}
        disabled={planner.isCalendarBusy}
        onClick={() => {
          plannerController.calendarRefreshed()
          void planner.loadCalendar(false)
        }}
      />
      {failed && age && <span className={styles.age}>{age}</span>}
    </>
  )
}

interface PlannerToolbarProps {
  isBreakdownShown: boolean
  onBreakdown(shown: boolean): void
}

export function PlannerToolbar({ isBreakdownShown, onBreakdown }: PlannerToolbarProps) {
  const { planner, actions } = usePlannerParts()
  const { isDayMode, isNarrow, surface, focused, today, view, dates } = planner
  const isInRightBar = surface === 'right_bar'
  const unit = isDayMode ? 'day' : 'week'

  function go(direction: 'prev' | 'today' | 'next') {
    plannerController.weekNavigated(direction)
    if (direction === 'today') {
      planner.focusOn(today)
      actions.scrollToMinute(planner.now)
    } else {
      planner.focusOn(addDaysToDate(focused, (direction === 'prev' ? -1 : 1) * (isDayMode ? 1 : 7)))
    }
  }

  return (
    <header className={styles.toolbar}>
      <div className={styles.names}>
        <h2>{isDayMode ? 'Your day' : 'Your week'}</h2>
        <span className="cut">{isDayMode ? longDayLabel(focused) : weekRangeLabel(dates.week)}</span>
      </div>
      {!isNarrow && <span className={styles.hint}>Drag to block time</span>}
      <div className={styles.set}>
        <IconButton
          icon={ChartNoAxesColumn}
          label="Time breakdown"
          data-tip={isBreakdownShown ? 'Hide time breakdown' : 'Show time breakdown'}
          pressed={isBreakdownShown}
          onClick={() => onBreakdown(!isBreakdownShown)}
        />
        {!isInRightBar && !isNativeMobile() && (
          <IconButton icon={Printer} label="Print this week" onClick={() => void printWeek(planner)} />
        )}
        <RefreshButton />
        <IconButton
          icon={SlidersHorizontal}
          label="Calendar settings"
          onClick={() => {
            plannerController.settingsOpened()
            actions.openSettings()
          }}
        />
      </div>
      {!isNarrow && !isInRightBar && (
        <Segments
          label="Planner view"
          value={view}
          choices={[
            { value: 'day', label: 'Day' },
            { value: 'week', label: 'Week' },
          ]}
          onChange={planner.setView}
        />
      )}
      <i className={styles.parting} />
      <div className={styles.set}>
        <IconButton icon={ChevronLeft} turns label={`Previous ${unit}`} data-repeats onClick={() => go('prev')} />
        <Button kind="plain" className={styles.today} onClick={() => go('today')}>
          Today
        </Button>
        <IconButton icon={ChevronRight} turns label={`Next ${unit}`} data-repeats onClick={() => go('next')} />
      </div>
    </header>
  )
}
