/** A failure that callers tell by its code. */
export class FoundationError extends Error {
  readonly code: string

  constructor(prefix: string, code: string) {
    super(`${prefix}: ${code}`)
    this.code = code
  }
}

/** The base class for the failures of one part of sync. The name is given, since the build shortens those of classes. */
export const codedError = (name: string, prefix: string) =>
  class extends FoundationError {
    override readonly name = name

    constructor(code: string) {
      super(prefix, code)
    }
  }

/** A record of the sync protocol that breaks its rules. */
export class FoundationProtocolError extends Error {
  override readonly name = 'FoundationProtocolError'
  readonly field: string
  readonly reason: string

  constructor(field: string, reason: string) {
    super(`Invalid Sync request: ${field} (${reason})`)
    this.field = field
    this.reason = reason
  }
}

/** The code of a failure to find the connected folder. */
export const ROOT_UNAVAILABLE = 'root-unavailable'

export class FoundationBindingError extends codedError('FoundationBindingError', 'Sync binding') {}

export class FoundationAccountError extends codedError('FoundationAccountError', 'Sync account') {}

export class FoundationAppMoveError extends codedError('FoundationAppMoveError', 'Sync app move') {}
