import { uiController } from '#core/workspace/index.ts'
import { FOUNDATION_SYNC_ENABLED, SYNC_ENABLED } from '#settings/build-flags.ts'
import { createSyncServiceClient } from '#shared/sync/service/index.ts'
import { isBindingPausedIn, openBinding, openVaultPath } from './open-vault.ts'
import type { RealtimeActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'

const MANUAL_PULL_COOLDOWN_MS = 60_000

export function realtimeActions({ get, set, access, realtime }: SessionContext): RealtimeActions {
  const isPaused = () => isBindingPausedIn(get().pausedBindings, openBinding(get()))
  function connectAgain() {
    get().connectWs()
    realtime.tryNow()
  }

  return {
    connectWs() {
      if (!SYNC_ENABLED || FOUNDATION_SYNC_ENABLED) return
      if (!realtime.isAllowed()) return get().disconnectWs()
      const { syncLifecycleHydrated, session, isInterrupted, vaultConnections, workerUrl } = get()
      if (!syncLifecycleHydrated || !session) return
      if (isInterrupted || isPaused()) return get().disconnectWs()
      // The vault is not open yet.
      if (!openVaultPath() && Object.keys(vaultConnections).length) return
      realtime.connect(workerUrl, openBinding(get())?.remoteVaultId ?? null)
    },
    disconnectWs: () => realtime.disconnect(),

    setBrowserOnline: (browserOnline) => set({ browserOnline }),

    recoverOnline() {
      const { session, syncLifecycleHydrated, isInterrupted, vaultConnections } = get()
      const hasVault = openVaultPath() !== null || !Object.keys(vaultConnections).length
      set({ browserOnline: true })
      if (session && syncLifecycleHydrated && !isInterrupted && !isPaused() && hasVault)
        get().resumeForegroundSync('app-resume')
      else get().scheduleAutoSync('app-resume')
    },

    resumeForegroundSync(trigger) {
      realtime.skipNextSync(get().wsConnectionState === 'disconnected')
      connectAgain()
      get().scheduleAutoSync(trigger)
    },

    manualPull() {
      const { session, manualPullCooldownUntil } = get()
      if (session && !session.vaultKey) {
        const unlock = { label: 'Unlock', onPress: () => get().openSyncResolution('sync') }
        uiController.showToast('Unlock Sync with your vault password to continue.', 'warning', unlock)
        return { ok: false, reason: 'locked' }
      }
      const retryAfterMs = manualPullCooldownUntil - performance.now()
      if (retryAfterMs > 0) {
        const seconds = Math.ceil(retryAfterMs / 1000)
        uiController.showToast(`Sync already checked recently. Try again in ${seconds}s.`, 'warning')
        return { ok: false, reason: 'cooldown', retryAfterMs }
      }
      set({ manualPullCooldownUntil: performance.now() + MANUAL_PULL_COOLDOWN_MS })
      realtime.resetCatchup()
      if (!isPaused()) connectAgain()
      void get().runSync({ trigger: 'manual' })
      return { ok: true }
    },

    getSyncTransport: (remoteVaultId = openBinding(get())?.remoteVaultId) =>
      createSyncServiceClient(access(), remoteVaultId),
  }
}
