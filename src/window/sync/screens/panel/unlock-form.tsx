import { useState } from 'react'
import { Button } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { LabeledField } from '../labeled-field.tsx'
import { PasswordField } from '../password-field.tsx'
import styles from '../screens.module.css'
import type { Act } from './use-panel-actions.ts'

export function UnlockForm({ isBusy, act }: { isBusy: boolean; act: Act }) {
  const [password, setPassword] = useState('')
  const [isShown, setShown] = useState(false)
  function unlock() {
    // Emptied before the answer comes, since the user may already be typing the right password.
    setPassword('')
    const { unlockWithEncryptionPassword } = syncSessionStore.getState()
    void act(() =>
      unlockWithEncryptionPassword(password).catch(() =>
        uiController.showToast('Wrong vault password. Please try again.', 'error'),
      ),
    )
  }
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        event.preventDefault()
        unlock()
      }}
    >
      <LabeledField label="Encryption password">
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
