import { useCallback, useMemo, useState } from 'react'
import { useClock } from '#core/lib/index.ts'
import {
  calendarLinkOf,
  linkedBlockChanges,
  plannerController,
  usePlannerSettings,
  type PlannerCalendarState,
  type PlannerDay,
  type PlannerPlan,
  type CalendarItem,
  type PlannerSettings,
  type SeriesOccurrence,
  type TimeBlock,
} from '#core/planner/index.ts'
import {
  bucketTasksByDay,
  taskLineKey,
  taskLineKeys,
  useDayTaskInfos,
  type DayTaskBucket,
  type TaskInfo,
} from '#core/tasks/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import type { BlockCalendarLink } from '../cards/card-target.ts'
import { nowMinutes } from '../planner-view.ts'
import { plannerDates, type PlannerDates } from './planner-dates.ts'
import { readPlannerView, writePlannerView } from './planner-preferences.ts'
import { useLatest } from './use-latest.ts'
import { usePlannerCalendar } from './use-planner-calendar.ts'
import { usePlannerPlan } from './use-planner-plan.ts'

export type PlannerSurface = 'dashboard' | 'right_bar'
type PlannerView = 'week' | 'day'

/** All that one day of the planner shows. */
export interface PlannerDayView {
  date: string
  /** The daily note. Its blocks are without the lines that are tasks, too: those are shown as tasks. */
  day: PlannerDay
  occurrences: readonly SeriesOccurrence[]
  /** Without those that a block stands for. */
  events: readonly CalendarItem[]
  tasks: DayTaskBucket
}

export interface PlannerState {
  surface: PlannerSurface
  settings: PlannerSettings
  today: string
  /** Minutes of the day. */
  now: number
  focused: string
  view: PlannerView
  /** Only the focused day is shown, whatever the chosen view. */
  isDayMode: boolean
  isNarrow: boolean
  dates: PlannerDates
  plan: PlannerPlan
  /** False until the notes were read for the first time. */
  isLoaded: boolean
  calendar: PlannerCalendarState
  isCalendarBusy: boolean
  dayOf(date: string): PlannerDayView
  /** How a block stands to the calendar event that it follows; null when it follows none. */
  linkOf(block: TimeBlock): BlockCalendarLink | null
  focusOn(date: string): void
  setView(view: PlannerView): void
  setNarrow(isNarrow: boolean): void
  reload(): Promise<PlannerPlan>
  loadCalendar(withCache: boolean): Promise<void>
}

const NONE: never[] = []
const NO_TASKS: DayTaskBucket = { allDay: NONE, timed: NONE, carried: NONE }

function withoutTaskLines(days: readonly PlannerDay[], infos: readonly TaskInfo[]): PlannerDay[] {
  const paths = new Set(days.map(({ path }) => path))
  const lines = taskLineKeys(infos.filter(({ task }) => paths.has(task.note_path)))
  return days.map((day) => {
    const { path } = day
    if (path === null) return day
    const blocks = day.blocks.filter(({ line }) => !lines.has(taskLineKey(path, line)))
    return blocks.length === day.blocks.length ? day : { ...day, blocks }
  })
}

function byDate<Item extends { date: string }>(items: readonly Item[]): Map<string, Item[]> {
  return Map.groupBy(items, ({ date }) => date)
}

const isSameList = <Item>(one: readonly Item[], other: readonly Item[]) =>
  one.length === other.length && one.every((item, at) => item === other[at])

/** A day that looks the same stays the same object, so that a task of another day doesn't render it. */
function createViewKeeper() {
  let views = new Map<string, PlannerDayView>()
  const isSame = (one: PlannerDayView, other: PlannerDayView) =>
    one.day.path === other.day.path &&
    isSameList(one.day.blocks, other.day.blocks) &&
    isSameList(one.occurrences, other.occurrences) &&
    isSameList(one.events, other.events) &&
    isSameList(one.tasks.allDay, other.tasks.allDay) &&
    isSameList(one.tasks.carried, other.tasks.carried) &&
    isSameList(
      one.tasks.timed.flatMap(({ info, end }) => [info, end]),
      other.tasks.timed.flatMap(({ info, end }) => [info, end]),
    )
  return (next: readonly PlannerDayView[]): ReadonlyMap<string, PlannerDayView> => {
    const old = views
    views = new Map(
      next.map((view) => {
        const known = old.get(view.date)
        return [view.date, known && isSame(known, view) ? known : view]
      }),
    )
    return views
  }
}

/** One planner: the dates that it shows, and everything on them. */
export function usePlanner(surface: PlannerSurface): PlannerState {
  const settings = usePlannerSettings()
  const { showCalendarEvents, defaultDuration } = settings
  const now = useClock(nowMinutes)
  const today = todayDateString()
  const [focused, focusOn] = useState(today)
  const [lastToday, setLastToday] = useState(today)
  if (lastToday !== today) {
    setLastToday(today)
    // A planner that shows today goes on to the new one.
    if (focused === lastToday) focusOn(today)
  }
  const [view, chooseView] = useState(readPlannerView)
  const [isNarrow, setNarrow] = useState(false)
  const isDayMode = surface === 'right_bar' || isNarrow || view === 'day'
  const { weekStart, showWeekends } = settings
  const dates = useMemo(
    () => plannerDates(focused, isDayMode, { weekStart, showWeekends }),
    [focused, isDayMode, weekStart, showWeekends],
  )
  const { plan, isLoaded, reload } = usePlannerPlan(dates.loaded)

  const latest = useLatest(settings)
  const followCalendar = useCallback(
    async (calendar: PlannerCalendarState) => {
      if (!latest.current.showCalendarEvents) return
      const { days } = await reload()
      const events = calendar.events.map(({ event, date, start, end }) => {
        return { key: event.eventKey, date, start, end, title: event.title }
      })
      const changes = linkedBlockChanges(days, events, new Set(latest.current.types.map(({ id }) => id)))
      if (changes.length > 0 && (await plannerController.syncLinkedBlocks(changes)) > 0) await reload()
    },
    [reload, latest],
  )
  const { calendar, isBusy, loadCalendar } = usePlannerCalendar(dates.loaded, followCalendar)

  const { infos } = useDayTaskInfos(dates.loaded)
  const tasks = useMemo(
    () => bucketTasksByDay(infos, dates.loaded, today, defaultDuration),
    [infos, dates, today, defaultDuration],
  )
  const days = useMemo(() => byDate(withoutTaskLines(plan.days, infos)), [plan, infos])
  const occurrences = useMemo(() => byDate(plannerController.occurrences(plan.series, dates.loaded)), [plan, dates])
  const events = useMemo(() => {
    if (!showCalendarEvents) return new Map<string, CalendarItem[]>()
    const linked = new Set(plan.days.flatMap(({ blocks }) => blocks.map(calendarLinkOf)))
    return byDate(calendar.events.filter(({ event }) => !linked.has(event.eventKey)))
  }, [calendar, plan, showCalendarEvents])

  const [keepViews] = useState(createViewKeeper)
  const dayViews = useMemo(
    () =>
      keepViews(
        dates.loaded.map((date) => ({
          date,
          day: days.get(date)?.[0] ?? { date, path: null, blocks: [] },
          occurrences: occurrences.get(date) ?? NONE,
          events: events.get(date) ?? NONE,
          tasks: tasks.get(date) ?? NO_TASKS,
        })),
      ),
    [keepViews, dates, days, occurrences, events, tasks],
  )

  const linkOf = useMemo(() => {
    const eventsByKey = new Map(calendar.events.map((item) => [item.event.eventKey, item]))
    const isLive = showCalendarEvents && calendar.connected && !calendar.fromCache
    return (block: TimeBlock): BlockCalendarLink | null => {
      const key = calendarLinkOf(block)
      if (key === null) return null
      const event = eventsByKey.get(key) ?? null
      return { event, missing: isLive && event === null }
    }
  }, [calendar, showCalendarEvents])

  function setView(next: PlannerView) {
    if (next === view) return
    plannerController.viewChanged(next)
    chooseView(next)
    writePlannerView(next)
    if (next === 'day' && dates.week.includes(today)) focusOn(today)
  }

  return {
    surface,
    settings,
    today,
    now,
    focused,
    view,
    isDayMode,
    isNarrow,
    dates,
    plan,
    isLoaded,
    calendar,
    isCalendarBusy: isBusy,
    dayOf: (date) => dayViews.get(date)!,
    linkOf,
    focusOn,
    setView,
    setNarrow,
    reload,
    loadCalendar,
  }
}
