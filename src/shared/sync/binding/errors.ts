/** A failure that callers tell by its code. */
export class FoundationError extends Error {
  readonly code: string

  constructor(prefix: string, code: string) {
    super(`${prefix}: ${code}`)
    this.code = code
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

export class FoundationBindingError extends FoundationError {
  override readonly name = 'FoundationBindingError'

  constructor(code: string) {
    super('Sync binding', code)
  }
}

export class FoundationAccountError extends FoundationError {
  override readonly name = 'FoundationAccountError'

  constructor(code: string) {
    super('Sync account', code)
  }
}

export class FoundationAppMoveError extends FoundationError {
  override readonly name = 'FoundationAppMoveError'

  constructor(code: string) {
    super('Sync app move', code)
  }
}
