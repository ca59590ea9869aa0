import { codedError } from '#shared/sync/binding/index.ts'

export class FoundationRemoteSnapshotError extends codedError(
  'FoundationRemoteSnapshotError',
  'Sync remote snapshot',
) {}

export class FoundationPreviewError extends codedError('FoundationPreviewError', 'Sync preview') {}

export class FoundationSetupError extends codedError('FoundationSetupError', 'Sync setup') {}
