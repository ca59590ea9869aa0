import {
  changeAccountPasswordFlow,
  changeEncryptionPasswordFlow,
  HAS_VAULT_PASSWORD,
  setVaultPasswordFlow,
  unlockVaultKey,
} from './account-keys.ts'
import type { AccountActions } from './session-actions.ts'
import { persistSession, type SessionContext } from './session-context.ts'
import type { SyncSession } from './session-state.ts'

type Actions = Pick<
  AccountActions,
  'unlockWithEncryptionPassword' | 'doSetVaultPassword' | 'doChangeAccountPassword' | 'doChangeEncryptionPassword'
>

export function vaultPasswordFlow(context: SessionContext): Actions {
  const { get, set, authClient } = context

  /** Not if the user has signed out or in again meanwhile. */
  function adopt(session: SyncSession, keys: Partial<SyncSession>) {
    if (get().session !== session) return
    const next = { ...session, ...keys }
    set({ session: next })
    persistSession(context, next)
  }

  return {
    async unlockWithEncryptionPassword(encryptionPassword) {
      const { session } = get()
      if (!session?.encryptionSalt || !session.wrappedVaultKey) {
        set({ errorMessage: 'No session to unlock.' })
        return
      }
      try {
        const keys = await unlockVaultKey(encryptionPassword, session.encryptionSalt, session.wrappedVaultKey)
        set({ errorMessage: null })
        adopt(session, keys)
      } catch (error) {
        set({ errorMessage: 'Wrong vault password. Please try again.' })
        throw error
      }
    },

    async doSetVaultPassword(vaultPassword) {
      const { session } = get()
      if (!session) throw new Error('not logged in')
      if (session.wrappedVaultKey) throw new Error(HAS_VAULT_PASSWORD)
      adopt(session, await setVaultPasswordFlow(authClient(), session, vaultPassword))
    },

    async doChangeEncryptionPassword(newPassword) {
      const { session } = get()
      if (!session?.masterKey || !session.wrappedVaultKey) throw new Error('not logged in or vault not unlocked')
      const { sessionToken, masterKey, wrappedVaultKey } = session
      const current = { sessionToken, masterKey, wrappedVaultKey }
      adopt(session, await changeEncryptionPasswordFlow(authClient(), current, newPassword))
    },

    async doChangeAccountPassword(newPassword) {
      const { session } = get()
      if (!session) throw new Error('not logged in')
      await changeAccountPasswordFlow(authClient(), session.sessionToken, newPassword)
    },
  }
}
