import { useState } from 'react'
import { Button, Card, TextField } from '#core/ui/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { LabeledField } from '../labeled-field.tsx'
import { Busy, ErrorNotice } from '../notices.tsx'
import styles from '../screens.module.css'
import { SAMPLE_EMAIL } from './sign-in-form.tsx'

export function ResetRequestForm({ initialEmail, onBack }: { initialEmail: string; onBack(): void }) {
  const { passwordResetStatus, errorMessage, requestPasswordReset } = syncSessionStore()
  const [email, setEmail] = useState(initialEmail)
  const isBusy = passwordResetStatus === 'requesting'

  if (passwordResetStatus === 'email_sent')
    return (
      <Card className={styles.card} role="status">
        <h2>Check your inbox</h2>
        <p>
          {/* After the settings were closed, the address is no longer known. */}
          If an account exists
          {email && (
            <>
              {' '}
              for <b>{email}</b>
            </>
          )}
          , we sent a password reset link. Click it to set a new password.
        </p>
        <p className={styles.small}>The link expires in 1 hour. Check your spam folder if you don't see it.</p>
        <div className={styles.actions}>
          <Button kind="main" onClick={onBack}>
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
        void requestPasswordReset(email)
      }}
    >
      <h2>Reset your password</h2>
      <p className={styles.about}>Enter your email and we'll send a link to reset your account password.</p>
      <LabeledField label="Email">
        <TextField
          type="email"
          label="Email"
          placeholder={SAMPLE_EMAIL}
          autoComplete="email"
          required
          autoFocus
          value={email}
          onChange={setEmail}
        />
      </LabeledField>
      <ErrorNotice text={errorMessage} />
      <div className={styles.actions}>
        <Button kind="main" type="submit" disabled={isBusy || !email}>
          {isBusy ? <Busy>Sending...</Busy> : 'Send reset link'}
        </Button>
        <Button kind="plain" onClick={onBack}>
          Back to sign in
        </Button>
      </div>
    </form>
  )
}
