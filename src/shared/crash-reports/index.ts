export {
  BREADCRUMB_PRIVACY_SCHEMA,
  crashErrorCode,
  EVENT_PRIVACY_SCHEMA,
  filterCrashBreadcrumb,
  scrubCrashEvent,
  scrubDiagnostics,
  scrubExceptionValue,
  scrubStackTrace,
  type CrashBreadcrumb,
  type CrashEvent,
} from './scrub-crash-event.ts'
