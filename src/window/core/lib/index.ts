export { createNewestOnly } from './newest-only.ts'
export { formatRelativeTime } from './relative-time.ts'
export { throttledReload } from './throttled-reload.ts'
