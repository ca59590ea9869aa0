export { Planner, type PlannerProps } from './grid/planner.tsx'
export { buildDayTimeline, type DayTimelineInput, type DayTimelineItem } from './state/build-day-timeline.ts'
