import { FoundationError } from '#shared/sync/binding/index.ts'

export class FoundationFileApplyError extends FoundationError {
  override readonly name = 'FoundationFileApplyError'

  constructor(code: string) {
    super('Sync file apply', code)
  }
}

export class FoundationReviewError extends FoundationError {
  override readonly name = 'FoundationReviewError'

  constructor(code: string) {
    super('Sync review', code)
  }
}

export function assertReview(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationReviewError(code)
}
