import { create } from 'zustand'
import { limitResponse } from '#shared/limit-response.ts'
import type { Fetcher } from '#shared/sync/service/index.ts'
import { bindingActions } from './binding-actions.ts'
import { cloudVaultActions } from './cloud-vault-actions.ts'
import { confirmationFlow } from './confirmation-flow.ts'
import { connectionActions } from './connection-actions.ts'
import { decisionActions } from './decision-actions.ts'
import { keychainSessionHydrator } from './keychain-session-hydrator.ts'
import { lifecycleRefreshes } from './lifecycle-refreshes.ts'
import { passwordResetFlow } from './password-reset-flow.ts'
import { realtimeActions } from './realtime-actions.ts'
import { resolutionActions } from './resolution-actions.ts'
import { runActions } from './run-actions.ts'
import type { SyncSessionStore } from './session-actions.ts'
import { sessionContext } from './session-context.ts'
import { newSyncSessionState } from './session-state.ts'
import { logoutFlow } from './logout-flow.ts'
import { signupLoginFlow } from './signup-login-flow.ts'
import { syncStore, type SyncStorePort } from './store-port.ts'
import { createSyncScheduler, type SyncScheduler } from './sync-scheduler.ts'
import { vaultPasswordFlow } from './vault-password-flow.ts'

export interface SessionStoreOptions {
  port?(): SyncStorePort
  fetcher?: Fetcher
  scheduler?: SyncScheduler
}

const request: Fetcher = async (url, init) => limitResponse(await fetch(url, { ...init, redirect: 'error' }))

export const createSyncSessionStore = ({
  port = syncStore,
  fetcher = request,
  scheduler = createSyncScheduler(),
}: SessionStoreOptions = {}) =>
  create<SyncSessionStore>((set, get) => {
    scheduler.setExecutor(async (_signal, trigger) => get().runSync({ trigger }))
    scheduler.onStateChange((schedulerState) => set({ schedulerState }))
    scheduler.onWorkQueued(() => set({ pendingChange: true }))

    const context = sessionContext({ get, set }, { port, fetcher, scheduler })
    return {
      ...newSyncSessionState(),
      ...signupLoginFlow(context),
      ...confirmationFlow(context),
      ...passwordResetFlow(context),
      ...vaultPasswordFlow(context),
      ...logoutFlow(context),
      ...resolutionActions(context),
      ...keychainSessionHydrator(context),
      ...lifecycleRefreshes(context),
      ...runActions(context),
      ...realtimeActions(context),
      ...bindingActions(context),
      ...decisionActions(context),
      ...cloudVaultActions(context),
      ...connectionActions(context),
    }
  })

/** The signed-in account, for the screens and the sync engines. One for the window. */
export const syncSessionStore = createSyncSessionStore()
