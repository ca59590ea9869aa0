export { AtomicInitialUpload } from './atomic-upload.ts'
export type { AtomicUploadOptions } from './atomic-upload-plan.ts'
export { LAST_CONNECTION_COMPLETION_KEY } from './completion-store.ts'
export { registerConnectionChannels } from './connection-channels.ts'
export { createConnectionControl, type ConnectionControl, type ConnectionControlPorts } from './connection-control.ts'
export {
  buildAtomicConvergenceEvidence,
  buildConvergenceEvidence,
  countPendingSyncWork,
  isConvergenceEvidenceValid,
} from './convergence.ts'
export { runFencedInitialSync } from './fenced-initial-sync.ts'
export { inspectConnectionWithRetry } from './inspect-connection.ts'
export { usesAtomicUpload } from './preflight-summary.ts'
export { isValidBindingEndpoint, validateRunConnection, type RunConnectionCheck } from './run-connection.ts'
export type { ConnectionInput } from './setup-coordinator.ts'
export { PENDING_CONNECTION_SETUP_KEY } from './setup-record.ts'
export type { RecoveryActivity } from './setup-recovery.ts'
export { createConnectionSetupStore, type ConnectionSetupStore, type SetupEvidence } from './setup-store.ts'
export type { ConnectionSetupInput, ConnectionSetupRecord, PreflightInput, PreflightPlan } from './types.ts'
export type { AtomicUploadResult } from './verify-atomic-upload.ts'
