import { codedError } from '#shared/sync/binding/index.ts'

export class FoundationFileApplyError extends codedError('FoundationFileApplyError', 'Sync file apply') {}

export class FoundationReviewError extends codedError('FoundationReviewError', 'Sync review') {}

export function assertReview(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationReviewError(code)
}
