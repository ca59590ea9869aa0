export { joinCall } from './cards/join-button.tsx'
export { Planner, type PlannerProps } from './grid/planner.tsx'
export { useRestOfDay } from './state/use-rest-of-day.ts'
