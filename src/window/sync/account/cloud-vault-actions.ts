import { trackEvent } from '#core/telemetry/index.ts'
import { errorText } from '#shared/result.ts'
import { createAccountClient, createVaultsClient } from '#shared/sync/service/index.ts'
import { renewExpiredSession } from './renew-expired-session.ts'
import type { AccountActions, CloudVaultActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'
import { openBinding } from './open-vault.ts'

type Actions = CloudVaultActions & Pick<AccountActions, 'fetchAccount'>

/** What the service keeps for the account. */
export function cloudVaultActions(context: SessionContext): Actions {
  const { get, set, port, access, scheduler } = context
  const vaults = () => createVaultsClient(access())
  /** An answer for an account that has signed out meanwhile is dropped. */
  const isCurrent = (token: string) => get().session?.sessionToken === token

  /** The folders that were connected to it are free again. */
  async function forgetConnections(remoteVaultId: string) {
    const vaultConnections = await port().getVaultConnections()
    const isOther = (other: { remoteVaultId: string }) => other.remoteVaultId !== remoteVaultId
    get().disconnectWs()
    set({
      vaultConnections,
      pausedBindings: get().pausedBindings.filter(isOther),
      pendingDeletionDecisions: get().pendingDeletionDecisions.filter(isOther),
      isInterrupted: false,
      pendingChange: false,
    })
  }

  return {
    async fetchAccount() {
      const token = get().session?.sessionToken
      if (token) {
        try {
          const accountInfo = await createAccountClient(access()).fetchAccount()
          if (isCurrent(token)) set({ accountInfo })
        } catch (error) {
          console.warn('[sync] failed to refresh account info (meter may be stale)', error)
          trackEvent('silent_error', { module: 'sync', message: errorText(error) || 'unknown' })
        }
      }
      const { accountInfo: info, syncHealthEvidence } = get()
      if (!info || syncHealthEvidence?.lastError?.code !== 'quota_exceeded') return
      const { plan = 'free', storageBytesUsed: used = 0, storageLimit: limit = null } = info
      await get().persistQuotaSnapshot({ plan, used, limit })
    },

    async fetchVaults() {
      const token = get().session?.sessionToken
      if (!token) return
      set({ vaultsLoading: true })
      try {
        const remoteVaults = await vaults().listVaults()
        if (isCurrent(token)) set({ remoteVaults })
      } catch (error) {
        console.warn('[sync] fetchVaults failed:', error)
      }
      set({ vaultsLoading: false })
    },

    async createRemoteVault(name) {
      const created = await vaults().createVault(name)
      set({ remoteVaults: [...get().remoteVaults, created] })
      return created
    },

    async renameRemoteVault(vaultId, name) {
      await vaults().renameVault(vaultId, name)
      const remoteVaults = get().remoteVaults.map((vault) => (vault.id === vaultId ? { ...vault, name } : vault))
      set({ remoteVaults })
    },

    async deleteRemoteVault(remoteVaultId) {
      const { session } = get()
      if (!session) throw new Error('Safe cloud-vault deletion is unavailable.')
      scheduler.cancelPending()
      set({ syncControlPending: true, errorMessage: null })
      try {
        const result = await port().deleteRemoteVault(session.userId, remoteVaultId)
        const status = port().getDestructiveActionStatus()
        set({ destructiveActionStatus: await status.catch(() => null) })
        // The connections are removed even if the service has not confirmed the deletion yet.
        if (result.localCleanupCompleted) await forgetConnections(remoteVaultId)
        if (!result.ok) throw new Error(result.message)
        if (openBinding(get())) get().connectWs()
      } catch (error) {
        await get().refreshDestructiveActionStatus()
        set({ errorMessage: errorText(error) || 'Could not delete the cloud vault.' })
        await renewExpiredSession(context)
        throw error
      } finally {
        set({ syncControlPending: false })
      }
      const deleted = get().remoteVaults.find(({ id }) => id === remoteVaultId)
      set({ remoteVaults: get().remoteVaults.filter((vault) => vault !== deleted) })
      trackEvent('sync_vault_removed', { file_count: deleted?.fileCount ?? 0 })
    },
  }
}
