import { notifyInboxCapturesChanged } from '#core/runtime/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { FOUNDATION_SYNC_ENABLED, SYNC_ENABLED } from '#settings/build-flags.ts'
import { type BindingEndpoint, isActiveRunState, type SyncRunSnapshot } from '#shared/sync/service/index.ts'
import { runInMainProcess } from '../blob/runs/main-process-run.ts'
import { outcomeOfRun, type SyncRunOutcome } from '../blob/runs/run-outcome.ts'
import { isBindingPausedIn, isSameBinding, openBinding } from './open-vault.ts'
import type { LifecycleActions, RunActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'
import type { SyncSessionState } from './session-state.ts'

declare module '#core/registry/window-events.ts' {
  interface WindowEvents {
    /** Something may have changed that the sync engine should look at. */
    'foundation-sync-request': undefined
  }
}

type Actions = RunActions & Pick<LifecycleActions, 'applySyncRunSnapshot' | 'reconcileSyncRun'>

/** The news of a run that has ended. A canceled one has none. */
function outcomeOf({ state, result, completedAt, updatedAt }: SyncRunSnapshot): Partial<SyncSessionState> {
  if (state === 'succeeded' && result?.ok) return { lastSyncResult: result, lastSyncAt: completedAt ?? updatedAt }
  return state === 'failed' && result && !result.ok ? { lastSyncResult: outcomeOfRun(result) } : {}
}

export function runActions({ get, set, port, scheduler, realtime }: SessionContext): Actions {
  const wakeEngine = () => sendWindowEvent('foundation-sync-request')

  function finishSync(result: SyncRunOutcome) {
    realtime.completeCatchup()
    if (result.ok && result.stateSync?.appliedEntityKeys.some((key) => key.startsWith('inbox_capture:')))
      notifyInboxCapturesChanged()
    set({ syncing: false, activeRun: null, syncProgress: null })
    if (result.ok) {
      const deletionDecisionsAvailable = result.deletionDecisions.available
      set({ lastSyncResult: result, lastSyncAt: Date.now(), deletionDecisionsAvailable })
    } else if (!result.canceled) set({ lastSyncResult: result })
    void get().refreshDeletionDecisions()
    void get().refreshSyncHealth()
  }

  async function refreshConflictsOf(binding: BindingEndpoint) {
    if (!isSameBinding(openBinding(get()), binding))
      throw new Error('The active sync connection changed before Conflict Center refreshed.')
    await get().refreshConflicts()
    if (!get().conflictCenterAvailable) throw new Error('Conflict Center recovery records are unavailable.')
  }

  return {
    async runSync({ trigger = 'manual' } = {}) {
      if (FOUNDATION_SYNC_ENABLED) return wakeEngine()
      const { session, workerUrl, syncing } = get()
      if (!SYNC_ENABLED) return
      if (syncing) return set({ pendingChange: true })
      const binding = openBinding(get())
      if (!session?.vaultKey || !binding) return
      if (!port().canManageSyncRuns())
        return set({ lastSyncResult: { ok: false, error: 'sync IPC not available', code: 'unknown' } })

      set({ syncing: true, pendingChange: false, syncProgress: null })
      const { vaultKey, sessionToken } = session
      const request = { vaultKey, sessionToken, workerUrl, vaultId: binding.remoteVaultId, trigger }
      const syncStartedAt = Date.now()
      const result = await runInMainProcess(port(), request, get().applySyncRunSnapshot)
      finishSync(result)
      if (!result.ok && result.canceled) return

      const { handleAftermath } = await import('../blob/runs/sync-run-aftermath.ts')
      await handleAftermath({
        result,
        syncStartedAt,
        fetchAccount: get().fetchAccount,
        fetchVaults: get().fetchVaults,
        getAccountInfo: () => get().accountInfo,
        setQuotaExceeded(quotaExceeded) {
          set({ quotaExceeded })
          void get().persistQuotaSnapshot(quotaExceeded)
        },
        refreshConflicts: () => refreshConflictsOf(binding),
      })
      if (get().pendingChange) get().scheduleAutoSync()
    },

    scheduleAutoSync(trigger = 'file-change') {
      if (FOUNDATION_SYNC_ENABLED) return wakeEngine()
      const { syncLifecycleHydrated, authStatus, pausedBindings, isInterrupted } = get()
      if (!SYNC_ENABLED || !syncLifecycleHydrated || authStatus !== 'logged_in') return
      if (trigger !== 'manual' && (isInterrupted || isBindingPausedIn(pausedBindings, openBinding(get())))) return
      scheduler.trigger(trigger)
    },

    async cancelSync() {
      const { activeRun } = get()
      if (!activeRun) return
      const answer = await port().cancelSyncRun(activeRun.runId)
      if (answer.ok) get().applySyncRunSnapshot(answer.run)
    },

    async resumeInterruptedSync() {
      await get().runSync()
      await get().refreshBindingControls()
    },

    connectedVaultIdFor: (localPath) => (localPath && get().vaultConnections[localPath]) || null,

    canChangeSyncEndpoint() {
      const { syncLifecycleHydrated, syncing, activeRun, syncControlPending, destructiveActionStatus } = get()
      if (!syncLifecycleHydrated || syncing || syncControlPending) return false
      return !(activeRun && isActiveRunState(activeRun.state)) && !destructiveActionStatus?.blocksSync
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
