/** Callers tell these errors apart by `name`, which survives where classes don't. */
const named = (name: string) =>
  class extends Error {
    override name = name
  }

/** The sign-in, the exchange of its code, or an answer with tokens has failed. */
export const OAuthError = named('OAuthError')

/** The vendor no longer accepts the refresh token: only a new sign-in helps. */
export const RefreshTokenError = named('RefreshTokenError')

/** What is asked for needs a connection that doesn't exist. */
export class NotConnectedError extends Error {
  override name = 'NotConnectedError'

  constructor(connectorId: string) {
    super(`${connectorId} is not connected`)
  }
}
