import { useState } from 'react'
import type { DestructiveActionStatus } from '#shared/sync/service/index.ts'
import { Button, Callout, Card, TextField } from '#core/ui/index.ts'
import { Busy, ErrorNotice } from '../notices.tsx'
import styles from '../screens.module.css'

interface DeleteAccountFormProps {
  email: string
  errorMessage: string | null
  onOpen(): void
  onDeleteAccount(): Promise<void>
}

export function DeleteAccountForm({ email, errorMessage, onOpen, onDeleteAccount }: DeleteAccountFormProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const [isDeleting, setDeleting] = useState(false)
  const isConfirmed = typed?.trim().toLowerCase() === email.toLowerCase()

  function open() {
    onOpen()
    setTyped('')
  }
  function remove() {
    setDeleting(true)
    // The failure is in errorMessage.
    onDeleteAccount().catch(() => setDeleting(false))
  }

  return (
    <Card className={styles.card}>
      <h2>Delete account</h2>
      <p>
        Permanently delete your Yorv account, sign-in session, and hosted encrypted sync data. Notes stored on this
        device are not deleted.
      </p>
      {typed === null ? (
        <div className={styles.actions}>
          <Button kind="danger" onClick={open}>
            Delete account
          </Button>
        </div>
      ) : (
        <>
          <div className={styles.labeled}>
            <span aria-hidden>Type your email to confirm</span>
            <TextField
              type="email"
              label="Type your email to confirm"
              placeholder={email}
              autoFocus
              value={typed}
              onChange={setTyped}
            />
          </div>
          <ErrorNotice text={errorMessage} />
          <div className={styles.actions}>
            <Button kind="danger" disabled={!isConfirmed || isDeleting} onClick={remove}>
              {isDeleting ? <Busy>Deleting...</Busy> : 'Permanently delete'}
            </Button>
            <Button kind="plain" disabled={isDeleting} onClick={() => setTyped(null)}>
              Cancel
            </Button>
          </div>
        </>
      )}
    </Card>
  )
}

const SIGN_IN_NEEDED = 'Account deletion needs sign-in'
const PENDING_TEXTS: Partial<Record<DestructiveActionStatus['phase'], string>> = {
  remote_operation_unknown:
    'The server no longer recognizes the saved deletion operation. Sign in to the same account, then retry deletion. Other sync work is not blocked.',
  remote_reauthentication_required:
    'The saved deletion operation is still pending. Sign in to the same account to resume it. Other sync work is not blocked.',
}

interface AccountDeletionPendingCardProps {
  status: DestructiveActionStatus
  isSignedIn: boolean
  errorMessage: string | null
  onRetry(): Promise<void>
}

export function AccountDeletionPendingCard(props: AccountDeletionPendingCardProps) {
  const { status, isSignedIn, errorMessage, onRetry } = props
  const [isRetrying, setRetrying] = useState(false)
  const text = PENDING_TEXTS[status.phase]

  function retry() {
    setRetrying(true)
    onRetry().catch(() => setRetrying(false))
  }

  return (
    <div role="status">
      <Callout kind="warning" title={text ? SIGN_IN_NEEDED : 'Account deletion needs attention'}>
        <p>
          {text ??
            'Yorv safely disconnected local sync, but remote deletion is not yet confirmed. Retry with the same protected operation.'}
        </p>
        {errorMessage && <p className={styles.failed}>{errorMessage}</p>}
        {isSignedIn && (
          <div className={styles.actions}>
            <Button disabled={isRetrying} onClick={retry}>
              {isRetrying ? <Busy>Verifying...</Busy> : 'Retry account deletion'}
            </Button>
          </div>
        )}
      </Callout>
    </div>
  )
}
