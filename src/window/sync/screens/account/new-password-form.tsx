import { useState } from 'react'
import { Button, Card } from '#core/ui/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { LabeledField } from '../labeled-field.tsx'
import { Busy, ErrorNotice } from '../notices.tsx'
import { PasswordField } from '../password-field.tsx'
import styles from '../screens.module.css'

/** The form that opens from the link in a password mail. */
export function NewPasswordForm() {
  const { passwordResetStatus, errorMessage, resetPassword, cancelPasswordReset } = syncSessionStore()
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const isDifferent = confirmation !== '' && confirmation !== password
  const isBusy = passwordResetStatus === 'resetting'

  if (passwordResetStatus === 'done')
    return (
      <Card className={styles.card} role="status">
        <h2>Password reset</h2>
        <p>Your account password has been changed. You can now sign in with your new password.</p>
        <div className={styles.actions}>
          <Button kind="main" onClick={cancelPasswordReset}>
            Back to sign in
          </Button>
        </div>
      </Card>
    )
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        event.preventDefault()
        if (password === confirmation) void resetPassword(password)
      }}
    >
      <h2>Set new password</h2>
      <p className={styles.about}>
        Choose a new account password. This only changes your sign-in password - your encryption password and vault data
        are not affected.
      </p>
      <LabeledField label="New password">
        <PasswordField
          isShown={false}
          label="New password"
          placeholder="New password"
          autoComplete="new-password"
          required
          minLength={8}
          autoFocus
          value={password}
          onChange={setPassword}
        />
      </LabeledField>
      <LabeledField label="Confirm new password">
        <PasswordField
          isShown={false}
          label="Confirm new password"
          placeholder="Confirm new password"
          autoComplete="new-password"
          required
          minLength={8}
          error={isDifferent ? "Passwords don't match." : undefined}
          value={confirmation}
          onChange={setConfirmation}
        />
      </LabeledField>
      <ErrorNotice text={errorMessage} />
      <div className={styles.actions}>
        <Button kind="main" type="submit" disabled={isBusy || !password || !confirmation || isDifferent}>
          {isBusy ? <Busy>Resetting password...</Busy> : 'Reset password'}
        </Button>
        <Button kind="plain" onClick={cancelPasswordReset}>
          Cancel
        </Button>
      </div>
    </form>
  )
}
