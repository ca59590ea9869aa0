export { activateBinding, type ActivationContext } from './activate-binding.ts'
export { ConnectionPreview, type ConnectionPreviewOptions } from './connection-preview.ts'
export { deepFreeze, isSameJson, jsonDigest } from './json-digest.ts'
export {
  parseSetupTarget,
  targetScope,
  type ConnectionPreviewRecord,
  type LocalFile,
  type PreviewClassification,
  type PreviewEntry,
  type PreviewIssue,
  type RemoteFileItem,
  type RemoteStateItem,
  type SetupTarget,
} from './preview-record.ts'
export { FoundationPreviewError, FoundationRemoteSnapshotError, FoundationSetupError } from './setup-errors.ts'
export {
  assertPlanBinding,
  createSetupPlan,
  parseSetupPlan,
  parseSetupPlanText,
  reviseSetupPlan,
  revalidateSetupPlan,
  type PlannedFile,
  type SetupPlan,
} from './setup-plan.ts'
export { SetupPreparation } from './setup-preparation.ts'
