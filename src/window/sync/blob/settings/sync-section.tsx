import { useEffect } from 'react'
import { isNativeMobile } from '#core/platform/index.ts'
import type { SettingsPageProps } from '#core/registry/settings-pages.ts'
import { Button, Callout, Card } from '#core/ui/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { ConnectionReviewFlow } from '../review/connection-review-flow.tsx'
import { LegacySyncPanel } from './legacy-sync-panel.tsx'
import AccountPanel from '../../screens/account/account-panel.tsx'
import { NoService } from '../../screens/notices.tsx'
import styles from '../../screens/screens.module.css'
import { useHasService } from '../../screens/use-service.ts'

/** The Sync category of Settings in a build with the blob engine. */
export function SyncSection({ onGoToAccount }: SettingsPageProps) {
  const hasService = useHasService()
  const isSignedIn = syncSessionStore(({ authStatus, session }) => authStatus === 'logged_in' && session !== null)

  useEffect(() => {
    if (isSignedIn) void syncSessionStore.getState().fetchAccount()
  }, [isSignedIn])

  if (!hasService) return <NoService />
  if (!isSignedIn) return <SyncSignedOutPrompt onGoToAccount={onGoToAccount} />
  return (
    <div className={styles.page} data-testid="blob-sync-section">
      <Callout title="End-to-end encrypted sync">
        <p>
          Your notes are encrypted on this device with a key derived from your password. The server stores only opaque
          ciphertext - no filenames, paths, or content are ever visible to us. If you lose your password, we cannot
          recover your data.
        </p>
      </Callout>
      <LegacySyncPanel />
      <ConnectionReviewFlow />
    </div>
  )
}

function SyncSignedOutPrompt({ onGoToAccount }: SettingsPageProps) {
  if (isNativeMobile())
    return (
      <div className={styles.page}>
        <Card className={styles.card}>
          <h2>Yorv Sync</h2>
          <p>Sign in or create an account to sync your notes across devices with end-to-end encryption.</p>
        </Card>
        <AccountPanel />
      </div>
    )
  return (
    <Card className={styles.card}>
      <p>Yorv Sync is a hosted service: end-to-end encrypted sync with version history across your devices.</p>
      <p className={styles.about}>Sign in or create an account to get started.</p>
      <div className={styles.actions}>
        <Button kind="main" onClick={onGoToAccount}>
          Go to Account
        </Button>
      </div>
    </Card>
  )
}
