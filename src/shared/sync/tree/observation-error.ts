import { FoundationError } from '../binding/errors.ts'

export class FoundationObservationError extends FoundationError {
  override readonly name = 'FoundationObservationError'
  /** The sync path of the entry that the failure is about. */
  readonly path: string | undefined

  constructor(code: string, path?: string) {
    super('Sync observation', code)
    this.path = path
  }
}
