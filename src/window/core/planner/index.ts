export {
  BLOCK_TYPE_PALETTE,
  blockTypeRgb,
  DEFAULT_BLOCK_TYPES,
  newBlockType,
  parseBlockTypes,
  resolveBlockType,
  type PlannerBlockType,
} from './block-types.ts'
export {
  calendarLinkOf,
  EMPTY_CALENDAR_STATE,
  linkedBlockChanges,
  type CalendarItem,
  type LiveEvent,
  type PlannerCalendarState,
  type PlannerDay,
  type PlannerPlan,
} from './planner-calendar.ts'
export { plannerController } from './planner-controller.ts'
export { findRecurringBlocksNote } from './planner-notes.ts'
export { isWeekendDay, longDayLabel, weekDates, weekdayShort, weekRangeLabel, weekStartDate } from './planner-dates.ts'
export { plannerSettingsWriter, usePlannerSettings, type PlannerSettings } from './planner-settings.ts'
export {
  formatPlannerRange,
  formatPlannerTime,
  hourLabel,
  usePlannerTimeFormat,
  type PlannerTimeFormat,
} from './planner-times.ts'
export {
  describeRecurrenceRule,
  formatRecurrenceRule,
  matchesRecurrenceRule,
  parseRecurrenceRule,
  suggestRecurrenceRules,
  weekdayName,
} from './recurrence-rules.ts'
export { endsBy, occurrenceOf, type RecurringSeries, type SeriesOccurrence } from './recurring-series.ts'
export {
  StaleTimeBlockError,
  timeBlockGrammar,
  type NewTimeBlock,
  type TimeBlock,
  type TimeBlockPatch,
} from './time-blocks.ts'
