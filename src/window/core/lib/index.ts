export { errorText } from './error-text.ts'
export { formatRelativeTime } from './relative-time.ts'
export { throttledReload } from './throttled-reload.ts'
