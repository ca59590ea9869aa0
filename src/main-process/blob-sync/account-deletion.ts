import {
  createAccountClient,
  createVaultsClient,
  TransportError,
  type ServiceAccess,
} from '#shared/sync/service/index.ts'
import type { AccountSession } from './account-session.ts'
import { serviceFetch } from './control/service-fetch.ts'
import { createDestructiveActionExecutor, type DestructiveSession } from './destructive-actions/executor.ts'
import type { JournalPreferences } from './destructive-actions/journal.ts'
import type { SyncRunCoordinator } from './run-coordinator.ts'

const accessOf = ({ workerUrl, sessionToken }: DestructiveSession): ServiceAccess => ({
  baseUrl: workerUrl,
  fetcher: serviceFetch,
  getSessionToken: () => sessionToken,
})

const isMissing = (error: unknown) => error instanceof TransportError && error.code === 'not_found'

interface Given {
  coordinator: SyncRunCoordinator
  preferences: JournalPreferences
  session: AccountSession
  signOut(): Promise<void>
}

/** Deletes the account over the session that the main process holds. */
export const createAccountDeletion = ({ coordinator, preferences, session, signOut }: Given) =>
  createDestructiveActionExecutor({
    ...preferences,
    coordinator,
    loadSession: session.current,
    // The blob engine makes no bindings yet, so there are none to free and nothing that they could have left.
    listBindings: async () => [],
    disconnectBinding: async () => ({ ok: true }),
    cleanupLocalState: async () => {},
    deleteRemoteVault: (given, remoteVaultId) => createVaultsClient(accessOf(given)).deleteVault(remoteVaultId),
    deleteAccount: (given, operationId) => createAccountClient(accessOf(given)).deleteAccount(operationId),
    getAccountDeletionStatus: (baseUrl, operationId) =>
      createAccountClient({ baseUrl, fetcher: serviceFetch, getSessionToken: () => null }).getAccountDeletionStatus(
        operationId,
      ),
    clearSession: signOut,
    isRemoteVaultMissing: isMissing,
    isAccountMissing: isMissing,
  })
