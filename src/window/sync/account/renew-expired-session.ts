import { createAccountClient, TransportError } from '#shared/sync/service/index.ts'
import type { SessionContext } from './session-context.ts'

/**
 * While a deletion is open, signing out is refused, and with an expired session the deletion can't end: the user signs
 * in again without signing out.
 */
export async function renewExpiredSession({ get, access }: SessionContext): Promise<void> {
  if (!get().destructiveActionStatus) return
  try {
    await createAccountClient(access()).fetchAccount()
  } catch (error) {
    if (error instanceof TransportError && error.code === 'auth') get().beginReauthentication()
  }
}
