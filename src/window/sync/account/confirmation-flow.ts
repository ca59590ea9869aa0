import { sendWindowEvent } from '#core/registry/window-events.ts'
import { identifyAnalyticsUser, trackEvent } from '#core/telemetry/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { TransportError } from '#shared/sync/service/index.ts'
import { CONNECTION_ERROR } from './auth-error-message.ts'
import type { AccountActions } from './session-actions.ts'
import { type SessionContext, startSession } from './session-context.ts'

const NOT_CONFIRMED = 'Email not confirmed yet. Click the link in your inbox first.'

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
      startSession(context, email, account)
    } catch (error) {
      console.warn('[sync] signup confirmation failed', error)
      const isUnreachable = error instanceof TransportError && error.retryable
      if (get().pendingSignupKeys === keys) set({ errorMessage: isUnreachable ? CONNECTION_ERROR : NOT_CONFIRMED })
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
      // The link of a mail may be opened twice, and start Yorv before the session is restored.
      if (get().session || (await context.port().loadSession())) return
      // Yorv was closed after the sign-up, and doesn't keep the password.
      sendWindowEvent('open-account-settings')
      uiController.showToast('Your new account is ready. Sign in with its password.', 'success')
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
        authStatus: get().session ? 'logged_in' : 'logged_out',
        pendingConfirmationEmail: null,
        pendingSignupKeys: null,
        errorMessage: null,
      }),
  }
}
