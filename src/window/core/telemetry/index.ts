export { analyticsBootstrap } from './analytics-bootstrap.ts'
export { HAS_ANALYTICS } from './analytics-client.ts'
export { identifyAnalyticsUser } from './analytics-service.ts'
export {
  addCrashBreadcrumb,
  BREADCRUMB_PRIVACY_SCHEMA,
  captureCrashException,
  captureCrashMessage,
  EVENT_PRIVACY_SCHEMA,
  filterCrashBreadcrumb,
  registerCrashReporter,
  scrubCrashEvent,
  type CrashReporter,
} from './crash-reports.ts'
export { onboardingExperiment, type OnboardingExperiment } from './onboarding-experiment.ts'
export { trackEvent, type TrackEvent } from './track-event.ts'
