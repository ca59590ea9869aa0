export { activateBinding } from './activate-binding.ts'
export { ConnectionPreview } from './connection-preview.ts'
export { isSameJson, jsonDigest } from './json-digest.ts'
export {
  parseSetupTarget,
  targetScope,
  type ConnectionPreviewRecord,
  type PreviewIssue,
  type RemoteFileItem,
  type SetupTarget,
} from './preview-record.ts'
export { PREVIEW_LIMITS } from './remote-snapshot.ts'
export { FoundationSetupError } from './setup-errors.ts'
export {
  assertPlanBinding,
  createSetupPlan,
  parseSetupPlanText,
  reviseSetupPlan,
  revalidateSetupPlan,
  type SetupPlan,
} from './setup-plan.ts'
export { SetupPreparation } from './setup-preparation.ts'
