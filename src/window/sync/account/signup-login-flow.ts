import { loginWithPassword, signupWithPassword } from './account-keys.ts'
import { authErrorMessage } from './auth-error-message.ts'
import type { AccountActions } from './session-actions.ts'
import { type SessionContext, startSession } from './session-context.ts'

export function signupLoginFlow(context: SessionContext): Pick<AccountActions, 'doSignup' | 'doLogin'> {
  const { get, set } = context
  const begin = () => set({ authStatus: 'authenticating', errorMessage: null })
  return {
    async doSignup(email, accountPassword) {
      begin()
      try {
        const { accountAuthKey } = await signupWithPassword(context.authClient(), email, accountPassword)
        set({
          authStatus: 'confirmation_pending',
          pendingConfirmationEmail: email,
          pendingSignupKeys: { accountAuthKey },
          errorMessage: null,
        })
      } catch (error) {
        const errorMessage = authErrorMessage(error, "Couldn't create account. Please try again.")
        set({ authStatus: 'error', errorMessage })
      }
    },

    async doLogin(email, accountPassword) {
      begin()
      try {
        startSession(context, email, await loginWithPassword(context.authClient(), email, accountPassword))
      } catch (error) {
        console.error('[sync] login failed:', error)
        const errorMessage = authErrorMessage(error, "Couldn't sign in. Please try again.")
        set({ authStatus: 'error', errorMessage })
        return
      }
      void get().fetchVaults()
      await get().hydrateSyncLifecycle()
    },
  }
}
