import { sendWindowEvent } from '#core/registry/window-events.ts'
import type { AccountActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'

type Actions = Pick<AccountActions, 'beginReauthentication' | 'openSyncResolution' | 'clearSyncResolution'>

/** Opens the screen to which a clicked status leads. */
export function resolutionActions({ get, set }: SessionContext): Actions {
  return {
    beginReauthentication() {
      set({ reauthenticationEmail: get().session?.email ?? '' })
      sendWindowEvent('open-account-settings')
    },
    openSyncResolution(target) {
      if (target === 'reauthenticate') return get().beginReauthentication()
      set({ syncResolutionTarget: target ?? 'sync' })
      sendWindowEvent('open-sync-settings')
    },
    clearSyncResolution: () => set({ syncResolutionTarget: null }),
  }
}
