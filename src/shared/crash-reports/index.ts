export {
  BREADCRUMB_PRIVACY_SCHEMA,
  EVENT_PRIVACY_SCHEMA,
  filterCrashBreadcrumb,
  scrubCrashEvent,
  type CrashBreadcrumb,
  type CrashEvent,
} from './scrub-crash-event.ts'
