import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useState, type CSSProperties } from 'react'
import { plannerController, resolveBlockType, weekStartDate } from '#core/planner/index.ts'
import { nowMinutes, PLANNER_NARROW_WIDTH } from '../planner-view.ts'
import { readPlannerStatsShown, writePlannerStatsShown } from '../state/planner-preferences.ts'
import { usePlanner, type PlannerState, type PlannerSurface } from '../state/use-planner.ts'
import { AllDayRow, carriedTasks } from './all-day-row.tsx'
import { PlannerAllocationBar } from './allocation-bar.tsx'
import { DayHeadings, ProtectedDays } from './day-headings.tsx'
import { CalendarSignIn } from './calendar-sign-in.tsx'
import { createGridDrag } from './grid-drag.ts'
import { createPlannerActions, type PlannerActions } from './planner-actions.ts'
import type { AllocationItem } from './planner-allocation.ts'
import { GridContext, PlannerContext, usePlannerParts, usePlannerScreen } from './planner-context.ts'
import { rangeFrom } from './planner-drag.ts'
import { PlannerOverlays } from './planner-overlays.tsx'
import { PlannerToolbar } from './planner-toolbar.tsx'
import { TimeGrid } from './time-grid.tsx'
import styles from './planner.module.css'

export interface PlannerProps {
  /** The right bar only has room for one day. */
  surface?: PlannerSurface
  /** Asks for a new block at the next half hour as soon as the day has been read. */
  createOnOpen?: boolean
  /** Offered in the planner's settings. */
  onRemoveFromDashboard?(): void
}

function Breakdown() {
  const { planner } = usePlannerParts()
  const { isDayMode, focused, dates, settings } = planner
  const { types, workStart, workEnd } = settings
  const shown = isDayMode ? [focused] : dates.week
  const items = shown.map(planner.dayOf).flatMap(({ date, day, occurrences, events }): AllocationItem[] => [
    ...[...day.blocks, ...occurrences].map(({ start, end, title, tag }) => {
      return {
        date,
        start,
        end,
        typeId: resolveBlockType(title, tag, types).type?.id ?? null,
        source: 'block' as const,
      }
    }),
    ...events.map(({ start, end }) => ({ date, start, end, typeId: null, source: 'event' as const })),
  ])
  return (
    <PlannerAllocationBar
      scope={isDayMode ? 'day' : 'week'}
      dates={shown}
      items={items}
      types={types}
      workStart={workStart}
      workEnd={workEnd}
    />
  )
}

/** Shows the current time, or the start of the work day where today isn't shown. */
function useScrollToTime({ focused, isDayMode, today, dates, settings, now }: PlannerState, actions: PlannerActions) {
  const { workStart, weekStart } = settings
  const isToday = focused === today
  const hasNow = isDayMode ? isToday : dates.week.includes(today)
  const scroll = useEffectEvent(() => actions.scrollToMinute(hasNow ? now : workStart))
  const week = weekStartDate(focused, weekStart)
  useEffect(() => scroll(), [week, isDayMode, hasNow, workStart])
}

/** What happens once, after the first days have been read. */
function useFirstLoad(planner: PlannerState, actions: PlannerActions, createOnOpen: boolean) {
  const { isLoaded } = planner
  const begin = useEffectEvent(() => {
    const { surface, isDayMode, dates, plan, calendar, today, settings } = planner
    const views = dates.loaded.map(planner.dayOf)
    plannerController.viewed({
      surface,
      view: isDayMode ? 'day' : 'week',
      blocks: [...plan.days.flatMap(({ blocks }) => blocks), ...views.flatMap(({ occurrences }) => occurrences)].length,
      events: views.flatMap(({ events }) => events).length,
      calendar_connected: calendar.connected,
    })
    if (!createOnOpen) return
    const range = rangeFrom(Math.ceil(nowMinutes() / 30) * 30, settings.defaultDuration)
    actions.scrollToMinute(range.start)
    requestAnimationFrame(() => actions.openCreateCard({ date: today, ...range, method: 'click' }))
  })
  useEffect(() => {
    if (isLoaded) begin()
  }, [isLoaded])
}

/** A week or a day as a time grid, where blocks, tasks and events are planned by dragging. */
export function Planner({ surface = 'dashboard', createOnOpen = false, onRemoveFromDashboard }: PlannerProps) {
  const planner = usePlanner(surface)
  const [actions] = useState(createPlannerActions)
  const [drag] = useState(() => createGridDrag(actions))
  useLayoutEffect(() => actions.takePlanner(planner))
  const { settings, linkOf } = planner
  const gridParts = useMemo(() => ({ actions, drag, settings, linkOf }), [actions, drag, settings, linkOf])
  const [isBreakdownShown, showBreakdown] = useState(readPlannerStatsShown)
  useScrollToTime(planner, actions)
  useFirstLoad(planner, actions, createOnOpen)

  const { setNarrow } = planner
  useEffect(() => {
    const element = actions.elements.planner!
    const measure = () => setNarrow(element.clientWidth < PLANNER_NARROW_WIDTH)
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [actions, setNarrow])

  function toggleBreakdown(shown: boolean) {
    plannerController.statsToggled(shown)
    writePlannerStatsShown(shown)
    showBreakdown(shown)
  }

  return (
    <GridContext value={gridParts}>
      <PlannerContext value={{ planner, actions, drag }}>
        <section
          ref={(element) => actions.takeElement('planner', element)}
          className={`${styles.planner} ${surface === 'right_bar' ? styles.inRightBar : ''} ${planner.isNarrow ? styles.narrow : ''}`}
          aria-label={planner.isDayMode ? 'Your day' : 'Your week'}
        >
          <PlannerToolbar isBreakdownShown={isBreakdownShown} onBreakdown={toggleBreakdown} />
          {settings.showCalendarEvents && planner.calendar.needsSignIn && <CalendarSignIn />}
          {isBreakdownShown && <Breakdown />}
          <PlannerBody onRemoveFromDashboard={onRemoveFromDashboard} />
        </section>
      </PlannerContext>
    </GridContext>
  )
}

function PlannerBody({ onRemoveFromDashboard }: Pick<PlannerProps, 'onRemoveFromDashboard'>) {
  const { planner, actions } = usePlannerParts()
  const isExpanded = usePlannerScreen((state) => state.isExpanded)
  const carried = carriedTasks(planner, isExpanded)
  return (
    <>
      <div
        ref={(element) => actions.takeElement('scroll', element)}
        className={styles.scroll}
        style={{ '--days': planner.dates.columns.length } as CSSProperties}
      >
        <div ref={(element) => actions.takeElement('head', element)} className={styles.head}>
          <DayHeadings />
          <ProtectedDays />
          <AllDayRow carried={carried} />
        </div>
        <TimeGrid />
      </div>
      <PlannerOverlays carried={carried} onRemoveFromDashboard={onRemoveFromDashboard} />
    </>
  )
}
