import { errorText } from '#shared/result.ts'

export const CONNECTION_ERROR = "Couldn't reach Yorv right now. Check your connection and try again."

const TEXTS: readonly [RegExp, string][] = [
  [/already registered|email_taken/, "Couldn't create account. Try signing in instead."],
  [/salt must be|decrypt|auth_invalid|invalid password|invalid credentials|401/, 'Incorrect email or password.'],
  [/network|fetch|timeout|econnrefused|etimedout/, CONNECTION_ERROR],
]

/** Returns the message for the user when an action on the account fails. */
export function authErrorMessage(error: unknown, fallback: string): string {
  const message = errorText(error ?? '').toLowerCase()
  return TEXTS.find(([pattern]) => pattern.test(message))?.[1] ?? fallback
}
