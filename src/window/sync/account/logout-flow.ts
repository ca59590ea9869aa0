import { trackEvent } from '#core/telemetry/index.ts'
import { errorText } from '#shared/result.ts'
import { renewExpiredSession } from './renew-expired-session.ts'
import type { AccountActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'
import { EMPTY_CONFLICT_CENTER, initialSyncSessionState } from './session-state.ts'

/** The session is gone from the main process: the window forgets the account. */
export function completeLogout({ get, set }: SessionContext, hadActiveVaults = hasConnections(get())): void {
  get().disconnectWs()
  // The next account belongs to the service that is set up now.
  set({ ...initialSyncSessionState, workerUrl: get().serviceOrigin || get().workerUrl })
  trackEvent('sync_disconnected', { had_active_vaults: hadActiveVaults })
}

const hasConnections = ({ vaultConnections }: { vaultConnections: object }) => Object.keys(vaultConnections).length > 0

/** What a deletion leaves of the blob engine, once its local part is done. */
const WITHOUT_CONNECTIONS = {
  pausedBindings: [],
  isInterrupted: false,
  pendingChange: false,
  pendingDeletionDecisions: [],
  ...EMPTY_CONFLICT_CENTER,
}

export function logoutFlow(context: SessionContext): Pick<AccountActions, 'doLogout' | 'deleteAccount'> {
  const { get, set, port, scheduler } = context
  return {
    async doLogout() {
      try {
        await port().clearSession()
      } catch (error) {
        await renewExpiredSession(context)
        throw error
      }
      completeLogout(context)
    },

    async deleteAccount() {
      const { session } = get()
      if (!session) return
      set({ errorMessage: null })
      scheduler.cancelPending()
      const hadActiveVaults = hasConnections(get())
      try {
        const result = await port().deleteAccount(session.userId)
        const status = port().getDestructiveActionStatus()
        set({ destructiveActionStatus: await status.catch(() => null) })
        if (result.localCleanupCompleted) {
          get().disconnectWs()
          set({ ...WITHOUT_CONNECTIONS, vaultConnections: await port().getVaultConnections() })
        }
        if (!result.ok) throw new Error(result.message)
      } catch (error) {
        await get().refreshDestructiveActionStatus()
        set({ errorMessage: errorText(error) || 'Could not delete account.' })
        await renewExpiredSession(context)
        throw error
      }
      completeLogout(context, hadActiveVaults)
    },
  }
}
