export {
  analyticsBootstrap,
  createAnalyticsBootstrap,
  getAnalyticsPort,
  type AnalyticsPort,
} from './analytics-bootstrap.ts'
export {
  identifyAnalyticsUser,
  initAnalytics,
  installationId,
  setAcquisitionContext,
  setAnalyticsEnabled,
} from './analytics-service.ts'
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
export {
  createOnboardingExperiment,
  onboardingExperiment,
  type OnboardingExperiment,
  type OnboardingExperimentRecord,
  type OnboardingVariant,
} from './onboarding-experiment.ts'
export { setEventTracker, trackEvent, type EventProperties, type TrackEvent } from './track-event.ts'
