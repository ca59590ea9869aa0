import { errorText } from '#shared/result.ts'
import type { BindingControlResult, BindingEndpoint } from '#shared/sync/service/index.ts'
import { makeSyncStatus } from '../blob/status/sync-status.ts'
import { isBindingPausedIn, isSameBinding, openBinding } from './open-vault.ts'
import type { BindingActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'
import { EMPTY_CONFLICT_CENTER } from './session-state.ts'

/** Pausing and disconnecting the open vault, and its state for the user. */
export function bindingActions({ get, set, port, scheduler }: SessionContext): BindingActions {
  /** Runs an action while no sync can start. If the action fails, the user gets a message and sync stays as it was. */
  async function control(
    ask: (binding: BindingEndpoint) => Promise<BindingControlResult>,
    { stops, failure }: { stops: boolean; failure: string },
  ): Promise<BindingEndpoint> {
    const binding = openBinding(get())
    if (!binding) throw new Error('This vault is not connected to sync.')
    set({ syncControlPending: true, errorMessage: null })
    if (stops) scheduler.cancelPending()
    try {
      const answer = await ask(binding)
      if (!answer.ok) throw new Error(answer.message)
      const { pausedBindings, isInterrupted } = answer.controls
      set({ pausedBindings, isInterrupted })
      // A file may have changed while the main process was asked.
      if (stops) scheduler.cancelPending()
      return binding
    } catch (error) {
      set({ errorMessage: errorText(error) || failure })
      if (stops) goOn()
      throw error
    } finally {
      set({ syncControlPending: false })
    }
  }
  function goOn() {
    get().connectWs()
    get().scheduleAutoSync('startup')
  }

  return {
    getSyncHealth() {
      const state = get()
      const binding = openBinding(state)
      return makeSyncStatus({
        ...state,
        connected: binding !== null,
        locked: !state.session?.vaultKey,
        lifecycleHydrated: state.syncLifecycleHydrated,
        rendererSyncing: state.syncing,
        paused: isBindingPausedIn(state.pausedBindings, binding),
        interrupted: state.isInterrupted,
        scheduled: state.schedulerState === 'debouncing' || state.pendingChange,
        evidence: state.syncHealthEvidence,
      })
    },

    isBindingPaused(localPath) {
      const remoteVaultId = get().connectedVaultIdFor(localPath)
      return remoteVaultId !== null && get().pausedBindings.some((paused) => paused.remoteVaultId === remoteVaultId)
    },

    async setSyncPaused(paused) {
      const ask = (binding: BindingEndpoint) =>
        port().setBindingPaused(binding.localPath, binding.remoteVaultId, paused)
      await control(ask, { stops: paused, failure: 'Could not update sync pause.' })
      if (paused) get().disconnectWs()
      else goOn()
    },

    async disconnectCurrentVault() {
      const ask = (binding: BindingEndpoint) => port().disconnectBinding(binding.localPath, binding.remoteVaultId)
      const { remoteVaultId } = await control(ask, { stops: true, failure: 'Could not disconnect this vault.' })
      const others = Object.entries(get().vaultConnections).filter(([, id]) => id !== remoteVaultId)
      get().disconnectWs()
      set({ vaultConnections: Object.fromEntries(others), pendingChange: false, ...EMPTY_CONFLICT_CENTER })
    },

    async clearSyncActivityHistory() {
      const binding = openBinding(get())
      if (!binding) return
      const isCleared = await port()
        .clearSyncActivityHistory(binding)
        .catch(() => false)
      if (!isSameBinding(binding, openBinding(get()))) return
      set(
        isCleared
          ? {
              syncHistoryEntries: [],
              syncHistoryBinding: binding,
              syncHistoryAvailable: true,
              syncHistoryError: null,
              syncHistoryIgnoredCorruptEntries: 0,
            }
          : { syncHistoryError: 'Sync activity history could not be cleared.' },
      )
    },
  }
}
