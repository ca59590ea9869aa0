import { Lock } from 'lucide-react'
import { useState } from 'react'
import { errorText } from '#shared/result.ts'
import { Button } from '#core/ui/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { LabeledField } from '../labeled-field.tsx'
import { Busy, ErrorNotice } from '../notices.tsx'
import { PasswordField } from '../password-field.tsx'
import styles from '../screens.module.css'
import type { Act } from './use-panel-actions.ts'

export function UnlockForm({ isBusy, act }: { isBusy: boolean; act: Act }) {
  const [password, setPassword] = useState('')
  const [isShown, setShown] = useState(false)
  const unlock = async () => {
    await act(() => syncSessionStore.getState().unlockWithEncryptionPassword(password))
    setPassword('')
  }
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        event.preventDefault()
        void unlock()
      }}
    >
      <LabeledField icon={Lock} label="Encryption password">
        <PasswordField
          label="Encryption password"
          autoComplete="current-password"
          autoFocus
          isShown={isShown}
          onShow={setShown}
          value={password}
          onChange={setPassword}
        />
      </LabeledField>
      <div className={styles.actions}>
        <Button kind="main" type="submit" disabled={isBusy || !password}>
          Unlock
        </Button>
      </div>
    </form>
  )
}

/** A new account has no vault password yet. */
export function NewVaultPasswordForm() {
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const [isShown, setShown] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isDifferent = confirmation !== '' && confirmation !== password

  async function submit() {
    if (password !== confirmation) return setError('Passwords do not match.')
    setBusy(true)
    setError(null)
    try {
      await syncSessionStore.getState().doSetVaultPassword(password)
    } catch (failure) {
      setError(errorText(failure) || 'Failed to set vault password. Please try again.')
    }
    setBusy(false)
  }

  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
    >
      <h2>Set a vault password</h2>
      <p className={styles.about}>
        Choose a password to encrypt your synced data. This is separate from your account password.{' '}
        <b>Write it down - if you lose it, your cloud data cannot be recovered</b> (local copies are unaffected).
      </p>
      <LabeledField icon={Lock} label="Vault password">
        <PasswordField
          label="Vault password"
          placeholder="Choose a vault password"
          autoComplete="new-password"
          required
          autoFocus
          isShown={isShown}
          onShow={setShown}
          value={password}
          onChange={setPassword}
        />
      </LabeledField>
      <LabeledField icon={Lock} label="Confirm vault password">
        <PasswordField
          label="Confirm vault password"
          placeholder="Confirm vault password"
          autoComplete="new-password"
          required
          isShown={isShown}
          error={isDifferent ? 'Passwords do not match.' : undefined}
          value={confirmation}
          onChange={setConfirmation}
        />
      </LabeledField>
      <ErrorNotice text={error} />
      <div className={styles.actions}>
        <Button kind="main" type="submit" disabled={isBusy || !password || password !== confirmation}>
          {isBusy ? <Busy>Setting up...</Busy> : 'Set password & connect'}
        </Button>
      </div>
    </form>
  )
}
