export { createNewestOnly } from './newest-only.ts'
export { formatRelativeTime, relativeAgeLabel } from './relative-time.ts'
export { taskProgressOf, type TaskProgress } from './task-progress.ts'
export { throttledReload } from './throttled-reload.ts'
