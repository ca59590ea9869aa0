import { FoundationError } from '#shared/sync/binding/index.ts'

export class FoundationJournalError extends FoundationError {
  override readonly name = 'FoundationJournalError'

  constructor(code: string) {
    super('Sync journal', code)
  }
}

export function assertJournal(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationJournalError(code)
}
