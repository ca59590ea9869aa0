import { useEffect, useState, type ReactNode } from 'react'
import { Button, Callout, Card } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { errorText } from '#shared/result.ts'
import { syncSessionStore } from '../../account/index.ts'
import { confirmDialog } from '../confirm-dialog.ts'
import { NoService } from '../notices.tsx'
import styles from '../screens.module.css'
import { useHasService } from '../use-service.ts'
import { AccountDeletionPendingCard, DeleteAccountForm } from './account-deletion.tsx'
import { EmailConfirmationCard } from './email-confirmation-card.tsx'
import { NewPasswordForm } from './new-password-form.tsx'
import { ResetRequestForm } from './reset-request-form.tsx'
import { emptySignIn, SignInForm } from './sign-in-form.tsx'

/** The last failure may be of another form, also of one in the settings of sync. */
const forgetError = () => syncSessionStore.setState({ errorMessage: null })

/** The Account category of Settings. */
export default function AccountPanel() {
  const store = syncSessionStore()
  const { passwordResetToken, passwordResetStatus, reauthenticationEmail } = store
  const hasService = useHasService()
  const [input, setInput] = useState(() => emptySignIn(reauthenticationEmail ?? ''))
  const [isForgotten, setForgotten] = useState(false)

  useEffect(
    () =>
      syncSessionStore.subscribe((now, before) => {
        const email = now.reauthenticationEmail
        if (email && email !== before.reauthenticationEmail)
          setInput((typed) => ({ ...typed, mode: 'login', email, password: '' }))
        // The link in the mail was opened.
        if (now.passwordResetToken) setForgotten(false)
      }),
    [],
  )

  if (!hasService) return <NoService />
  if (passwordResetToken || passwordResetStatus === 'done') return <NewPasswordForm />
  if (isForgotten || passwordResetStatus === 'email_sent')
    return (
      <ResetRequestForm
        initialEmail={input.email}
        onBack={() => {
          setForgotten(false)
          store.cancelPasswordReset()
        }}
      />
    )
  return (
    <AccountScreen>
      <SignInForm
        input={input}
        onChange={(change) => {
          if (change.mode) forgetError()
          setInput((typed) => ({ ...typed, ...change }))
        }}
        onForgot={() => {
          forgetError()
          setForgotten(true)
        }}
      />
    </AccountScreen>
  )
}

/** The account, or the form to sign in to one. */
function AccountScreen({ children }: { children: ReactNode }) {
  const store = syncSessionStore()
  const { authStatus, session, errorMessage, reauthenticationEmail, destructiveActionStatus } = store
  const [isDeleted, setDeleted] = useState(false)
  const isSignedIn = authStatus === 'logged_in' && session !== null && !reauthenticationEmail

  async function deleteAccount() {
    await store.deleteAccount()
    setDeleted(true)
  }

  return (
    <div className={styles.page}>
      {destructiveActionStatus?.kind === 'account_delete' && (
        <AccountDeletionPendingCard
          status={destructiveActionStatus}
          isSignedIn={isSignedIn}
          errorMessage={errorMessage}
          onRetry={store.deleteAccount}
        />
      )}
      {authStatus === 'confirmation_pending' ? (
        <EmailConfirmationCard
          email={store.pendingConfirmationEmail ?? ''}
          errorMessage={errorMessage}
          onResend={store.resendConfirmation}
          onCheck={store.checkConfirmation}
          onCancel={store.cancelConfirmation}
        />
      ) : isSignedIn ? (
        <>
          <SignedInCard email={session.email} onLogout={store.doLogout} />
          <DeleteAccountForm
            email={session.email}
            errorMessage={errorMessage}
            onOpen={forgetError}
            onDeleteAccount={deleteAccount}
          />
        </>
      ) : (
        <>
          {reauthenticationEmail && (
            <Callout kind="warning" title="Sign in again to resume sync">
              <p>Your email is filled in. Enter your account password to renew this device's session.</p>
            </Callout>
          )}
          {isDeleted && (
            <Callout kind="tip" title="Account deleted">
              <p>Your Yorv account and hosted sync data have been deleted from Yorv.</p>
            </Callout>
          )}
          <Callout title="Your Yorv account">
            <p>
              An account is only needed for Yorv's hosted services (<b>sync</b>, <b>managed AI</b>). Creating an account
              is not required to download or use the app.
            </p>
          </Callout>
          {children}
          <p className={styles.small}>
            Your session is stored in the OS keychain (encrypted by your system keys) so you stay signed in across
            restarts. Sign out to remove it.
          </p>
        </>
      )}
    </div>
  )
}

const FOLDERS_STOP = 'Your folders stop syncing. To sync them again, you have to connect them anew.'

function SignedInCard({ email, onLogout }: { email: string; onLogout(): Promise<void> }) {
  async function logout() {
    // Only the blob engine has these, and disconnects them.
    const isConnected = Object.keys(syncSessionStore.getState().vaultConnections).length > 0
    if (isConnected && !(await confirmDialog('Sign out?', FOLDERS_STOP))) return
    await onLogout().catch((error: unknown) => uiController.showToast(errorText(error), 'error'))
  }
  return (
    <Card className={`${styles.card} ${styles.signedIn}`}>
      <div>
        <h2>Signed in</h2>
        <code>{email}</code>
      </div>
      <Button onClick={() => void logout()}>Sign out</Button>
    </Card>
  )
}
