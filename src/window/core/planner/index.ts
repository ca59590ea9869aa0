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
} from './planner-calendar.ts'
export { plannerController } from './planner-controller.ts'
export { findRecurringBlocksNote } from './planner-notes.ts'
export { isWeekendDay, longDayLabel, weekDates, weekdayShort, weekRangeLabel, weekStartDate } from './planner-dates.ts'
export {
  readPlannerCreateKind,
  readPlannerStatsShown,
  readPlannerView,
  writePlannerCreateKind,
  writePlannerStatsShown,
  writePlannerView,
} from './planner-preferences.ts'
export { plannerSettingsWriter, usePlannerSettings, type PlannerSettings } from './planner-settings.ts'
export {
  formatPlannerRange,
  formatPlannerTime,
  hourLabel,
  usePlannerTimeFormat,
  type PlannerTimeFormat,
} from './planner-times.ts'
export {
  ALL_DAY_VISIBLE_ITEMS,
  ALLOCATION_SLOT_MINUTES,
  ATTACHMENT_KIND_ICONS,
  blockKey,
  blockSize,
  CALENDAR_BLOCK_TYPE,
  CALENDAR_REFRESH_MS,
  CARRIED_POPOVER_WIDTH,
  carriedSummary,
  carriedTaskLabel,
  clampPlannerValue,
  DURATION_CHOICES,
  formatMinutesAgo,
  formatMinutesShort,
  isDoneTask,
  lowerFirst,
  minutesToPixels,
  notePreviewLines,
  nowMinutes,
  occurrenceKey,
  parseHHMM,
  PLANNER_CARD_MARGIN,
  PLANNER_CARD_WIDTH,
  PLANNER_DRAG_THRESHOLD,
  PLANNER_HOUR_HEIGHT,
  PLANNER_ITEM_LINE_HEIGHT,
  PLANNER_ITEM_PADDING,
  PLANNER_ITEM_TIME_HEIGHT,
  PLANNER_NARROW_WIDTH,
  PLANNER_PRINT_PAGE_HEIGHT,
  PLANNER_SNAP_MINUTES,
  rectOf,
  roundToGrid,
  showPlannerError,
  snapToGrid,
  taskKey,
  toLocalDateOrNull,
  UNTYPED_BLOCK_TYPE,
  WEEKDAY_LETTERS,
  withHttpScheme,
} from './planner-view.ts'
export {
  describeRecurrenceRule,
  formatRecurrenceRule,
  matchesRecurrenceRule,
  parseRecurrenceRule,
  suggestRecurrenceRules,
} from './recurrence-rules.ts'
export { occurrenceOf, type RecurringSeries, type SeriesOccurrence } from './recurring-series.ts'
export {
  StaleTimeBlockError,
  timeBlockGrammar,
  type NewTimeBlock,
  type TimeBlock,
  type TimeBlockPatch,
} from './time-blocks.ts'
