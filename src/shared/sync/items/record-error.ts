import { FoundationError } from '../binding/index.ts'

export class FoundationRecordError extends FoundationError {
  override readonly name = 'FoundationRecordError'

  constructor(code: string) {
    super('Sync record', code)
  }
}
