import { trackEvent } from '#core/telemetry/index.ts'
import { resetAccountPasswordFlow } from './account-keys.ts'
import { authErrorMessage } from './auth-error-message.ts'
import type { AccountActions } from './session-actions.ts'
import type { SessionContext } from './session-context.ts'

type Actions = Pick<
  AccountActions,
  'requestPasswordReset' | 'setPasswordResetToken' | 'resetPassword' | 'cancelPasswordReset'
>

export function passwordResetFlow({ get, set, authClient }: SessionContext): Actions {
  const fail = (error: unknown, fallback: string) =>
    set({ passwordResetStatus: null, errorMessage: authErrorMessage(error, fallback) })

  return {
    async requestPasswordReset(email) {
      set({ passwordResetStatus: 'requesting', errorMessage: null })
      try {
        await authClient().requestPasswordReset(email)
        set({ passwordResetStatus: 'email_sent' })
        trackEvent('password_reset_requested')
      } catch (error) {
        fail(error, "Couldn't send reset email. Please try again.")
      }
    },

    setPasswordResetToken: (token) => set({ passwordResetToken: token, passwordResetStatus: null, errorMessage: null }),

    async resetPassword(newPassword) {
      const { passwordResetToken: token } = get()
      if (!token) {
        set({ errorMessage: 'No reset token. Please request a new reset link.' })
        return
      }
      set({ passwordResetStatus: 'resetting', errorMessage: null })
      try {
        await resetAccountPasswordFlow(authClient(), token, newPassword)
        set({ passwordResetStatus: 'done', passwordResetToken: null })
        trackEvent('password_reset_completed')
      } catch (error) {
        // The token stays, so that the same link can be tried again.
        fail(error, "Couldn't reset password. The link may have expired.")
      }
    },

    cancelPasswordReset: () => set({ passwordResetToken: null, passwordResetStatus: null, errorMessage: null }),
  }
}
