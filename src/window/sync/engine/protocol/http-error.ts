import { codedError } from '#shared/sync/binding/index.ts'

/** A request to the sync service that failed: with the service's own code, or with one found here. */
export class FoundationHttpError extends codedError('FoundationHttpError', 'Sync service') {
  /** 0 when the failure was found here. */
  readonly status: number
  /** How long the service asks to wait. */
  readonly retryAfterMs: number | null
  /** The item that the request was about, if known. */
  itemId: string | null = null

  constructor(code: string, status = 0, retryAfterMs: number | null = null) {
    super(code)
    this.status = status
    this.retryAfterMs = retryAfterMs
  }

  /** For a received version that can't be opened. Only its own item waits then. */
  static damaged(itemId: string): FoundationHttpError {
    return Object.assign(new FoundationHttpError('ciphertext_mismatch'), { itemId })
  }
}
