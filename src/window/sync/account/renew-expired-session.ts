import { createAccountClient, TransportError } from '#shared/sync/service/index.ts'
import type { SessionContext } from './session-context.ts'

/**
 * Call this after signing out or a deletion was refused. With an expired session neither could ever end, so the user
 * signs in again without signing out.
 */
export async function renewExpiredSession({ get, access }: SessionContext): Promise<void> {
  try {
    await createAccountClient(access()).fetchAccount()
  } catch (error) {
    if (error instanceof TransportError && error.code === 'auth') get().beginReauthentication()
  }
}
