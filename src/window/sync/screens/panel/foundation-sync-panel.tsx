import { useEffect } from 'react'
import type { SettingsPageProps } from '#core/registry/settings-pages.ts'
import { Button } from '#core/ui/index.ts'
import { appStore, uiStore } from '#core/workspace/index.ts'
import { ROOT_UNAVAILABLE } from '#shared/sync/binding/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { foundationSync } from '../../engine/control/foundation-sync.ts'
import { foundationSyncStore } from '../../engine/control/foundation-sync-store.ts'
import { syncErrorMessage, syncStatusLine } from '../../engine/control/sync-texts.ts'
import { NoService } from '../notices.tsx'
import styles from '../screens.module.css'
import { useHasService } from '../use-service.ts'
import { ConflictCard } from './conflict-card.tsx'
import { ConflictList } from './conflict-list.tsx'
import { ConnectSection, ConnectionPreview, PreparedConnection } from './connect-section.tsx'
import { ConnectedFolder, SkippedFiles } from './connected-folder.tsx'
import { StopSyncing } from './stop-syncing.tsx'
import { usePanelActions, type Act } from './use-panel-actions.ts'
import { UnlockForm } from './unlock-form.tsx'
import { VaultPasswordForm } from './vault-password-form.tsx'

const openAccount = () => uiStore.getState().requestSettings('account')

/** The Sync category of Settings. */
export function FoundationSyncPanel({ onGoToAccount = openAccount }: Partial<SettingsPageProps>) {
  const hasService = useHasService()
  const session = syncSessionStore((state) => state.session)
  const vaultPath = appStore((state) => state.vaultPath)
  const status = foundationSyncStore()
  const { isBusy, act } = usePanelActions()
  // The Account screen shows its form only once it knows that the session has ended.
  const signInAgain = () => {
    syncSessionStore.getState().beginReauthentication()
    onGoToAccount()
  }
  const hasChanged = status.prepared && (status.error === 'local-changed' || status.error === 'remote-changed')
  if (!hasService) return <NoService />

  function body() {
    if (!session)
      return (
        <div className={styles.actions}>
          <Button kind="main" onClick={onGoToAccount}>
            Sign in to your account
          </Button>
        </div>
      )
    if (!session.wrappedVaultKey) return <VaultPasswordForm />
    if (!session.vaultKey) return <UnlockForm isBusy={isBusy} act={act} />
    if (!vaultPath) return <p className={styles.about}>Open a local vault first.</p>
    return <FolderSections vaultPath={vaultPath} hasChanged={hasChanged} isBusy={isBusy} act={act} />
  }

  return (
    <div className={styles.page} data-testid="foundation-sync-panel">
      <header>
        <h2>End-to-end encrypted sync</h2>
        <p className={styles.about}>
          Connect this folder on each device. Conflicting versions stay in the Conflict Center until you choose what to
          keep.
        </p>
      </header>
      <p className={styles.status} role="status" data-testid="foundation-sync-status">
        {syncStatusLine(status)}
        {isBusy && '…'}
      </p>
      {status.error && (
        <div className={styles.error} role="alert">
          <p>{syncErrorMessage(status.error)}</p>
          {status.errorPath && <p className={styles.path}>{status.errorPath}</p>}
          {status.error === 'auth' ? (
            <Button onClick={signInAgain}>Sign in again</Button>
          ) : (
            !hasChanged && (
              <Button
                disabled={isBusy}
                onClick={() => void act(() => (status.prepared ? foundationSync.connect() : foundationSync.retry()))}
              >
                Retry
              </Button>
            )
          )}
        </div>
      )}
      {body()}
    </div>
  )
}

interface FolderSectionsProps {
  vaultPath: string
  /** Whether files changed on either side while the connection was set up. */
  hasChanged: boolean
  isBusy: boolean
  act: Act
}

function FolderSections({ vaultPath, hasChanged, ...actions }: FolderSectionsProps) {
  const status = foundationSyncStore()
  const { state, error, binding, obstacle, prepared, preview, catalogueLoaded, lastChecked, skipped } = status
  // This also holds after the user has closed and reopened the settings.
  const isConnecting = state === 'syncing' && (!binding || prepared)
  const connecting = { ...actions, isBusy: actions.isBusy || isConnecting }

  useEffect(() => {
    // If this fails, the store contains the error.
    if (state === 'ready' && !binding && !catalogueLoaded) foundationSync.refreshVaults().catch(() => {})
  }, [state, binding, catalogueLoaded])

  return (
    <>
      <p className={styles.path}>Local folder: {vaultPath}</p>
      {obstacle && !binding && (
        <p>
          This folder is still connected to a cloud vault of another account or service, or was copied from elsewhere.
        </p>
      )}
      {!binding && !obstacle && error !== ROOT_UNAVAILABLE && <ConnectSection {...connecting} />}
      {preview && <ConnectionPreview preview={preview} {...connecting} />}
      {prepared && !preview && !isConnecting && <PreparedConnection hasChanged={hasChanged} {...actions} />}
      {binding && !prepared && <ConnectedFolder {...actions} />}
      {lastChecked !== null && (
        <p className={styles.small}>Last checked {new Date(lastChecked).toLocaleTimeString()}</p>
      )}
      {binding && skipped && <SkippedFiles skipped={skipped} />}
      {status.reviewOpen && <ConflictList {...actions} />}
      {status.reviews.map((review) => (
        <ConflictCard key={review.caseId} review={review} {...actions} />
      ))}
      {(binding ?? obstacle) && <StopSyncing {...actions} />}
    </>
  )
}
