import { sendWindowEvent } from '#core/registry/window-events.ts'
import { FOUNDATION_SYNC_ENABLED, SYNC_ENABLED } from '#settings/build-flags.ts'
import { isActiveRunState, type SyncRunSnapshot } from '#shared/sync/service/index.ts'
import { isBindingPausedIn, openBinding } from './open-vault.ts'
import type { LifecycleActions, RunActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'
import type { SyncSessionState } from './session-state.ts'

declare module '#core/registry/window-events.ts' {
  interface WindowEvents {
    /** Something may have changed that the sync engine should look at. */
    'foundation-sync-request': undefined
  }
}

/** What a run that has ended tells. A canceled one tells nothing new. */
function outcomeOf({ state, result, completedAt, updatedAt }: SyncRunSnapshot): Partial<SyncSessionState> {
  if (state === 'succeeded' && result?.ok) return { lastSyncResult: result, lastSyncAt: completedAt ?? updatedAt }
  return state === 'failed' && result && !result.ok ? { lastSyncResult: result } : {}
}

export function runActions({
  get,
  set,
  port,
  scheduler,
}: SessionContext): RunActions & Pick<LifecycleActions, 'applySyncRunSnapshot' | 'reconcileSyncRun'> {
  const wakeEngine = () => sendWindowEvent('foundation-sync-request')

  return {
    runSync: wakeEngine,

    scheduleAutoSync(trigger = 'file-change') {
      if (FOUNDATION_SYNC_ENABLED) return wakeEngine()
      const { syncLifecycleHydrated, authStatus, pausedBindings, interruptedRun } = get()
      if (!SYNC_ENABLED || !syncLifecycleHydrated || authStatus !== 'logged_in') return
      if (trigger !== 'manual' && (interruptedRun || isBindingPausedIn(pausedBindings, openBinding(get())))) return
      scheduler.trigger(trigger)
    },

    connectedVaultIdFor: (localPath) => (localPath && get().vaultConnections[localPath]) || null,

    canChangeSyncEndpoint() {
      const { syncLifecycleHydrated, syncing, activeRun, syncControlPending, destructiveActionStatus } = get()
      if (!syncLifecycleHydrated || syncing || syncControlPending) return false
      return !(activeRun && isActiveRunState(activeRun.state)) && !destructiveActionStatus?.blocksSync
    },

    setBrowserOnline: (browserOnline) => set({ browserOnline }),
    recoverOnline() {
      set({ browserOnline: true })
      get().scheduleAutoSync('app-resume')
    },

    applySyncRunSnapshot(snapshot) {
      const isActive = snapshot !== null && isActiveRunState(snapshot.state)
      set({
        activeRun: isActive ? snapshot : null,
        syncing: isActive,
        syncProgress: isActive ? (snapshot.progress ?? null) : null,
        ...(snapshot && !isActive && outcomeOf(snapshot)),
      })
      if (!snapshot || isActive) return
      void get().refreshSyncHealth()
      void get().refreshSyncActivityHistory()
    },

    async reconcileSyncRun() {
      try {
        get().applySyncRunSnapshot(await port().getSyncRunStatus())
        return true
      } catch {
        return false
      }
    },
  }
}
