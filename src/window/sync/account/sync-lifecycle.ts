import { getPlatformPort } from '#core/platform/index.ts'
import { signInStore } from '#core/registry/settings-pages.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { vaultInSync } from '#core/vault/index.ts'
import { appStore } from '#core/workspace/index.ts'
import type { AppBridge } from '#shared/channels/index.ts'
import { identifyWindow } from './client-identity.ts'
import { isBindingPausedIn, openBinding, openVaultPath } from './open-vault.ts'
import { syncSessionStore } from './session-store.ts'

type SyncEvents = Partial<
  Pick<
    AppBridge,
    | 'onSyncProgress'
    | 'onSyncRunState'
    | 'onStateSyncQueued'
    | 'onFileAdded'
    | 'onFileChanged'
    | 'onFileDeleted'
    | 'onFileRenamed'
  >
>

const syncEventsPort = (): SyncEvents => getPlatformPort<SyncEvents>('syncEvents') ?? findAppBridge() ?? {}

const state = () => syncSessionStore.getState()

function followMainProcess() {
  const events = syncEventsPort()
  const askForConnected = ({ isSynced }: { isSynced?: boolean }) => {
    if (!isSynced && openBinding(state())) state().scheduleAutoSync('file-change')
  }
  return [
    events.onSyncProgress?.((syncProgress) => syncSessionStore.setState({ syncProgress })),
    events.onSyncRunState?.((snapshot) => state().applySyncRunSnapshot(snapshot)),
    events.onStateSyncQueued?.(() => state().scheduleAutoSync('push-mutation')),
    events.onFileChanged?.(askForConnected),
    events.onFileAdded?.(askForConnected),
    events.onFileDeleted?.(askForConnected),
    events.onFileRenamed?.(askForConnected),
  ]
}

/** The user comes back to the window, or the network does. */
function followPresence() {
  const listening = new AbortController()
  const { signal } = listening
  const focus = () => {
    const { session, wsConnectionState } = state()
    if (document.visibilityState === 'visible' && session?.vaultKey && wsConnectionState !== 'connected')
      state().scheduleAutoSync('window-focus')
  }
  addEventListener('focus', focus, { signal })
  document.addEventListener('visibilitychange', focus, { signal })
  addEventListener('online', () => state().recoverOnline(), { signal })
  addEventListener('offline', () => state().setBrowserOnline(false), { signal })
  return () => listening.abort()
}

/** Goes on with a connected vault once it is open, the user is signed in and the state of sync is known. */
function followOpenVault() {
  let resumed: string | null = null
  async function resume() {
    const { authStatus, syncLifecycleHydrated } = state()
    const ready = authStatus === 'logged_in' && syncLifecycleHydrated ? openVaultPath() : null
    if (ready === resumed) return
    resumed = ready
    if (!ready) return
    // These values belong to the vault that was open before.
    syncSessionStore.setState({ lastSyncResult: null, lastSyncAt: null })
    // With the name under which this one was opened.
    await state().refreshVaultConnections()
    await Promise.all([state().refreshBindingControls(), state().refreshSyncHealth()])
    const { session, pausedBindings, isInterrupted } = state()
    const binding = openBinding(state())
    if (session && binding && !isInterrupted && !isBindingPausedIn(pausedBindings, binding))
      state().resumeForegroundSync('startup')
    else state().disconnectWs()
  }
  const stops = [syncSessionStore.subscribe(() => void resume()), appStore.subscribe(() => void resume())]
  return () => stops.forEach((stop) => stop())
}

/** The vault stays open while something is done with it. */
function followWorkOnVault() {
  const tell = () => {
    const isBusy = !state().canChangeSyncEndpoint()
    if (isBusy !== vaultInSync.getState().isBusy) vaultInSync.setState({ isBusy })
  }
  tell()
  return syncSessionStore.subscribe(tell)
}

/** Restores the signed-in account as the main window starts, and keeps it in step with the program. */
export function followSyncLifecycle(): () => void {
  identifyWindow()
  const stops = [
    syncSessionStore.subscribe(({ session, serviceOrigin }) =>
      // Signing out forgets the address, but not the service.
      signInStore.setState(({ hasService }) => ({
        isSignedIn: session !== null,
        hasService: hasService || serviceOrigin !== '',
      })),
    ),
    followPresence(),
    followOpenVault(),
    ...followMainProcess(),
  ]
  state()
    .hydrateFromKeychain()
    .catch((error: unknown) => console.error('[sync] the account could not be restored:', error))
    // Not before: the keyring may wait long for its password, and nothing syncs until then.
    .finally(() => stops.push(followWorkOnVault()))
  return () => stops.forEach((stop) => stop?.())
}
