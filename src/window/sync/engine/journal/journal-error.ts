import { codedError } from '#shared/sync/binding/index.ts'

export class FoundationJournalError extends codedError('FoundationJournalError', 'Sync journal') {}

export function assertJournal(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationJournalError(code)
}
