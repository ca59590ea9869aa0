import { FoundationError } from '#shared/sync/binding/index.ts'

export class FoundationRemoteSnapshotError extends FoundationError {
  override readonly name = 'FoundationRemoteSnapshotError'

  constructor(code: string) {
    super('Sync remote snapshot', code)
  }
}

export class FoundationPreviewError extends FoundationError {
  override readonly name = 'FoundationPreviewError'

  constructor(code: string) {
    super('Sync preview', code)
  }
}

export class FoundationSetupError extends FoundationError {
  override readonly name = 'FoundationSetupError'

  constructor(code: string) {
    super('Sync setup', code)
  }
}
