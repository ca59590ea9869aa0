import type { LifecycleActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'

type Actions = Pick<LifecycleActions, 'hydrateFromKeychain' | 'hydrateSyncLifecycle'>

export function keychainSessionHydrator({ get, set, port }: SessionContext): Actions {
  async function restoreSession() {
    const record = await port().loadSession()
    if (!record) return
    // The main process refuses while an interrupted sync waits for a review, and the account needs none.
    const vaultConnections = await port()
      .getVaultConnections()
      .catch(() => ({}))
    // The keyring may have waited for its password, while the user signed in anew.
    if (get().session) return
    const { workerUrl, savedAt: _savedAt, ...session } = record
    set({ authStatus: 'logged_in', errorMessage: null, workerUrl, vaultConnections, session })
    void get().fetchVaults()
    void get().fetchAccount()
  }

  return {
    async hydrateFromKeychain() {
      if (get().hydrated) return
      const serviceOrigin = (await port().getServiceOrigin()) ?? ''
      set({ serviceOrigin, workerUrl: serviceOrigin })
      await restoreSession()
      set({ hydrated: true })
      await get().hydrateSyncLifecycle()
      void get().refreshSyncActivityHistory()
    },

    async hydrateSyncLifecycle() {
      const managesRuns = port().canManageSyncRuns()
      if (managesRuns) set({ syncLifecycleHydrated: false })
      const store = get()
      // Folders stay connected when the session has expired or could not be stored.
      await store.refreshVaultConnections()
      const confirmed = await Promise.all([
        store.reconcileSyncRun(),
        store.refreshBindingControls(),
        store.refreshDestructiveActionStatus(),
        store.refreshPendingConnection(),
        store.refreshSyncHealth(),
      ])
      const syncLifecycleHydrated = !managesRuns || confirmed.every(Boolean)
      set({ syncLifecycleHydrated })
      return syncLifecycleHydrated
    },
  }
}
