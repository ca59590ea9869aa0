export { createGetAIConfig, findMissingSetup, type GetAIConfig } from './configuration.ts'
export {
  managedBlockedReasonFromError,
  managedUserMessage,
  messageForUser,
  type ManagedBlockedReason,
} from './managed-refusals.ts'
export { forwardAITelemetry, type AITelemetryEvent, type AITelemetrySink } from './telemetry.ts'
export { createAIUsage, type AIUsage } from './usage.ts'
