import { codedError } from '../binding/errors.ts'

export class FoundationObservationError extends codedError('FoundationObservationError', 'Sync observation') {
  /** The sync path of the entry that the failure is about. */
  readonly path: string | undefined

  constructor(code: string, path?: string) {
    super(code)
    this.path = path
  }
}
