import { identifyAnalyticsUser, trackEvent } from '#core/telemetry/index.ts'
import { CONNECTION_ERROR } from './auth-error-message.ts'
import type { AccountActions } from './session-actions.ts'
import { persistSession, type SessionContext } from './session-context.ts'

type Actions = Pick<
  AccountActions,
  'completeConfirmation' | 'resendConfirmation' | 'checkConfirmation' | 'cancelConfirmation'
>

export function confirmationFlow(context: SessionContext): Actions {
  const { get, set } = context

  async function checkConfirmation() {
    const { pendingConfirmationEmail: email, pendingSignupKeys: keys } = get()
    if (!email || !keys) return
    set({ errorMessage: null })
    try {
      const account = await context.authClient().login({ email, authKey: keys.accountAuthKey })
      // The sign-up may have been cancelled, or finished by the link.
      if (get().pendingSignupKeys !== keys) return
      const session = { email, ...account, masterKey: null, vaultKey: null }
      set({ authStatus: 'logged_in', session, pendingConfirmationEmail: null, pendingSignupKeys: null })
      persistSession(context, session)
    } catch (error) {
      console.warn('[sync] signup confirmation failed', error)
      if (get().pendingSignupKeys === keys)
        set({ errorMessage: 'Email not confirmed yet. Click the link in your inbox first.' })
      return
    }
    identifyAnalyticsUser(email)
    trackEvent('sync_signup_confirmed')
    void get().fetchVaults()
    await get().hydrateSyncLifecycle()
  }

  return {
    checkConfirmation,

    async completeConfirmation() {
      if (get().pendingConfirmationEmail && get().pendingSignupKeys) return checkConfirmation()
      set({ authStatus: 'error', errorMessage: 'No pending signup to confirm. Please sign up again.' })
    },

    async resendConfirmation() {
      const { pendingConfirmationEmail: email } = get()
      if (!email) return false
      try {
        await context.authClient().resendConfirmation(email)
      } catch (error) {
        console.warn('[sync] resendConfirmation failed; user may not receive email:', error)
        set({ errorMessage: CONNECTION_ERROR })
        return false
      }
      trackEvent('sync_signup_resend_clicked')
      return true
    },

    cancelConfirmation: () =>
      set({
        authStatus: 'logged_out',
        pendingConfirmationEmail: null,
        pendingSignupKeys: null,
        errorMessage: null,
      }),
  }
}
