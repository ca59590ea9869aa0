import { useState } from 'react'
import { Button } from '#core/ui/index.ts'
import { syncErrorText } from '#shared/sync/service/index.ts'
import { HAS_VAULT_PASSWORD, syncSessionStore } from '../../account/index.ts'
import { LabeledField } from '../labeled-field.tsx'
import { Busy, ErrorNotice } from '../notices.tsx'
import { PasswordField } from '../password-field.tsx'
import styles from '../screens.module.css'

/** What waits for the vault password. */
export interface GatedAction {
  intent: 'connect' | 'sync'
  run(): Promise<unknown>
}

interface VaultPasswordFormProps {
  gated?: GatedAction
  /** Without it, the form can't be left. */
  onDone?(): void
}

/** Sets the first vault password or unlocks the vault, and goes on with what the user wanted. */
export function VaultPasswordForm({ gated, onDone }: VaultPasswordFormProps) {
  // Setting the password makes it one that exists, while the form still waits for the action.
  const [isNew] = useState(() => !syncSessionStore.getState().session?.wrappedVaultKey)
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const [isShown, setShown] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isDifferent = isNew && confirmation !== password

  async function openVault(): Promise<string | null> {
    const { session, doSetVaultPassword, unlockWithEncryptionPassword } = syncSessionStore.getState()
    // The vault is already unlocked, and only the action has failed.
    if (session?.vaultKey) return null
    try {
      await (isNew ? doSetVaultPassword(password) : unlockWithEncryptionPassword(password))
      return null
    } catch (failure) {
      if (!isNew) return 'Wrong vault password. Please try again.'
      return syncErrorText(failure) || 'Failed to set vault password. Please try again.'
    }
  }
  async function submit() {
    if (isDifferent) return setError('Passwords do not match.')
    setBusy(true)
    setError(null)
    const refusal = await openVault()
    const failure = refusal ?? (await gated?.run().then(() => null, syncErrorText)) ?? null
    setBusy(false)
    setError(failure)
    if (!failure) onDone?.()
  }

  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
    >
      <h2>{isNew ? 'Set a vault password' : 'Enter vault password'}</h2>
      <p className={styles.about}>
        {isNew ? (
          <>
            Choose a password to encrypt your synced data. This is separate from your account password.{' '}
            <b>Write it down - if you lose it, your cloud data cannot be recovered</b> (local copies are unaffected).
          </>
        ) : (
          'Enter the vault password you chose when you first set up sync.'
        )}
      </p>
      <LabeledField label="Vault password">
        <PasswordField
          label="Vault password"
          placeholder={isNew ? 'Choose a vault password' : 'Vault password'}
          autoComplete={isNew ? 'new-password' : 'current-password'}
          required
          autoFocus
          isShown={isShown}
          onShow={setShown}
          value={password}
          onChange={setPassword}
        />
      </LabeledField>
      {isNew && (
        <LabeledField label="Confirm vault password">
          <PasswordField
            label="Confirm vault password"
            placeholder="Confirm vault password"
            autoComplete="new-password"
            required
            isShown={isShown}
            error={confirmation && isDifferent ? 'Passwords do not match.' : undefined}
            value={confirmation}
            onChange={setConfirmation}
          />
        </LabeledField>
      )}
      <ErrorNotice text={error} />
      <div className={styles.actions}>
        {error === HAS_VAULT_PASSWORD ? (
          // Set on another device since. Only a new sign-in brings what this password opens.
          <Button kind="main" onClick={() => syncSessionStore.getState().beginReauthentication()}>
            Sign in again
          </Button>
        ) : (
          <Button kind="main" type="submit" disabled={isBusy || !password || isDifferent}>
            {isBusy ? (
              <Busy>{isNew ? 'Setting up...' : 'Unlocking...'}</Busy>
            ) : (
              `${isNew ? 'Set password' : 'Unlock'} & ${gated?.intent ?? 'connect'}`
            )}
          </Button>
        )}
        {onDone && (
          <Button kind="plain" disabled={isBusy} onClick={onDone}>
            Cancel
          </Button>
        )}
      </div>
    </form>
  )
}
