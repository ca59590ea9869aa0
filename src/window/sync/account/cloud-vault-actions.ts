import { trackEvent } from '#core/telemetry/index.ts'
import { errorText } from '#shared/result.ts'
import { createAccountClient, createVaultsClient } from '#shared/sync/service/index.ts'
import type { AccountActions, CloudVaultActions, LifecycleActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'

type Actions = CloudVaultActions &
  Pick<AccountActions, 'fetchAccount'> &
  Pick<LifecycleActions, 'refreshPendingConnection'>

/** What the service keeps for the account, and how the blob engine connects a folder to it. */
export function cloudVaultActions({ get, set, port, access }: SessionContext): Actions {
  const vaults = () => createVaultsClient(access())
  /** An answer for an account that has signed out meanwhile is dropped. */
  const isCurrent = (token: string) => get().session?.sessionToken === token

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
      const { plan = '', storageBytesUsed: used = 0, storageLimit: limit = null } = info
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

    async connectToVault(remoteVaultId, localPath, mode = 'current_folder') {
      const { session, workerUrl, remoteVaults, vaultConnections } = get()
      if (!get().canChangeSyncEndpoint()) throw new Error('Wait for the active sync to stop before changing vaults.')
      if (vaultConnections[localPath])
        throw new Error('Disconnect this folder before connecting it to a different cloud vault.')
      if (!session?.vaultKey) throw new Error('Unlock your vault before connecting sync.')
      const vault = remoteVaults.find(({ id }) => id === remoteVaultId)
      if (!vault) throw new Error('The selected cloud vault is no longer available.')
      if (!port().canStageFirstConnect()) throw new Error('Safe connection preview is unavailable.')

      set({ connectionSetupBusy: true, connectionSetupError: null })
      try {
        const answer = await port().previewConnection({
          mode,
          localPath,
          remoteVaultId,
          remoteVaultName: vault.name,
          vaultKey: session.vaultKey,
          sessionToken: session.sessionToken,
          workerUrl,
        })
        if (!answer.ok) throw new Error(answer.error)
        set({ pendingConnectionReview: answer.review, connectionSetupStatus: null, connectionCompletion: null })
        return answer.review
      } catch (error) {
        set({ connectionSetupError: errorText(error) })
        throw error
      } finally {
        set({ connectionSetupBusy: false })
      }
    },

    async refreshPendingConnection() {
      const { connectionSetupStatus: known, pendingConnectionReview: review, connectionCompletion } = get()
      if (!port().canManageSyncRuns()) return true
      const setupId = known?.state === 'activated' ? known.setupId : (known?.setup.id ?? review?.setup.id)
      const answer = await port()
        .getConnectionStatus(setupId)
        .catch(() => ({ ok: false as const, error: 'Could not restore the pending connection state.' }))
      if (!answer.ok) {
        set({ connectionSetupError: answer.error })
        return false
      }
      const { status } = answer
      if (!status) return true
      if (status.state === 'activated') {
        if (connectionCompletion?.setupId === status.setupId) return true
        const vaultConnections = await port().getVaultConnections()
        set({
          vaultConnections,
          pendingConnectionReview: null,
          connectionSetupStatus: null,
          connectionCompletion: status,
          connectionSetupError: null,
        })
        await get().refreshBindingControls()
        return true
      }
      const isReviewOver = status.state === 'review_required' || status.state === 'recovery_required'
      set({
        pendingConnectionReview: isReviewOver ? null : get().pendingConnectionReview,
        connectionSetupStatus: status,
        connectionSetupError: isReviewOver ? status.message : null,
      })
      return true
    },
  }
}
