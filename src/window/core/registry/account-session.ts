/** What a link of the program may do to the account; kept by whoever holds the session. */
export interface AccountSession {
  completeConfirmation(sessionToken: string): unknown
  setPasswordResetToken(token: string): unknown
  fetchAccount(): unknown
}

let registered: AccountSession | undefined

export function registerAccountSession(session: AccountSession): void {
  registered = session
}
export const accountSession = (): AccountSession | undefined => registered
