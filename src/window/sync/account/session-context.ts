import { type Fetcher, type ServiceAccess } from '#shared/sync/service/index.ts'
import { type AuthenticatedAccount, createSyncAuthClient, type SyncAuthClient } from './auth-client.ts'
import { createRealtimeConnection, type RealtimeConnection } from './realtime-connection.ts'
import type { SyncSessionStore } from './session-actions.ts'
import type { SyncSession, SyncSessionState } from './session-state.ts'
import type { SyncStorePort } from './store-port.ts'
import type { SyncScheduler } from './sync-scheduler.ts'

/** What the actions of the session store work on. */
export interface SessionContext {
  get(): SyncSessionStore
  set(change: Partial<SyncSessionState>): void
  /** The main process. */
  port(): SyncStorePort
  /** Created for each action, since the service may change in between. */
  authClient(): SyncAuthClient
  /** For the clients that speak for the signed-in account. */
  access(): ServiceAccess
  scheduler: SyncScheduler
  realtime: RealtimeConnection
}

/** This domain can never exist, so no request leaves the machine while no service is set up. */
const NO_SERVICE = 'https://sync.invalid'

export function sessionContext(
  store: Pick<SessionContext, 'get' | 'set'>,
  { port, fetcher, scheduler }: Pick<SessionContext, 'port' | 'scheduler'> & { fetcher: Fetcher },
): SessionContext {
  const baseUrl = () => store.get().workerUrl || NO_SERVICE
  return {
    ...store,
    port,
    scheduler,
    realtime: createRealtimeConnection({ ...store, port }),
    authClient: () => createSyncAuthClient(baseUrl(), fetcher),
    access: () => ({ baseUrl: baseUrl(), fetcher, getSessionToken: () => store.get().session?.sessionToken }),
  }
}

/** The user has signed in. The vault stays locked until its password is typed. */
export function startSession(context: SessionContext, email: string, account: AuthenticatedAccount): void {
  const session = { email, ...account, masterKey: null, vaultKey: null }
  context.set({
    authStatus: 'logged_in',
    session,
    reauthenticationEmail: null,
    pendingConfirmationEmail: null,
    pendingSignupKeys: null,
    // The last sync may have shown that the old session has ended.
    manualPullCooldownUntil: 0,
  })
  persistSession(context, session)
}

/** Not awaited: the keyring may ask for its password first. What can't be saved lasts until Yorv ends. */
export function persistSession({ get, port }: SessionContext, session: SyncSession): void {
  port()
    .saveSession({ ...session, workerUrl: get().workerUrl })
    .then((answer) => answer.ok || console.warn('[sync] the session is not saved:', answer.error))
    .catch((error: unknown) => console.warn('[sync] the session is not saved:', error))
}
