import { weekDates, weekStartDate, type PlannerSettings } from '#core/planner/index.ts'

export interface PlannerDates {
  /** Seven dates, or five without the weekend. */
  week: string[]
  /** The days that have a column. */
  columns: string[]
  /** The week, and the chosen day when it is a weekend day that the week leaves out; in their order. */
  loaded: string[]
}

export function plannerDates(
  focused: string,
  isDayMode: boolean,
  { weekStart, showWeekends }: Pick<PlannerSettings, 'weekStart' | 'showWeekends'>,
): PlannerDates {
  const week = weekDates(weekStartDate(focused, weekStart), showWeekends)
  return {
    week,
    columns: isDayMode ? [focused] : week,
    loaded: week.includes(focused) ? week : [...week, focused].sort(),
  }
}
