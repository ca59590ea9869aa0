import { CircleCheck, Lock, TriangleAlert } from 'lucide-react'
import { type CSSProperties, useEffect } from 'react'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Button, Icon, Spinner } from '#core/ui/index.ts'
import type { SkipRecord } from '#shared/sync/service/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { ErrorNotice } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import { SyncActivityLog } from '../history/sync-activity-log.tsx'
import { SyncTrashSection } from '../history/sync-trash-section.tsx'
import { VersionHistorySection } from '../history/version-lookup-section.tsx'
import { ConflictReviewSection } from '../review/conflict-review-section.tsx'
import type { SyncStatus, SyncStatusState } from '../status/sync-status.ts'
import { describeFailedResult } from './activity-texts.ts'
import { confirmDialog } from '../../screens/confirm-dialog.ts'
import { DeletionReviewCard } from './deletion-review-card.tsx'
import { ExcludedFoldersSection } from './excluded-folders-section.tsx'
import { LastSyncResultSummary } from './last-sync-result-summary.tsx'
import { RunControls, RunNotices } from './run-controls.tsx'
import styles from './settings.module.css'
import { describeSkipReason } from './skip-reasons.ts'
import { StorageFullCard, VaultSizeCard } from './storage-cards.tsx'
import { formatStorageSize } from './storage-size.ts'
import { SyncedFileTypes } from './synced-file-types.tsx'
import { TransferProgress } from './transfer-progress.tsx'
import type { GatedAction } from '../../screens/panel/vault-password-form.tsx'

declare module '#core/registry/window-events.ts' {
  interface WindowEvents {
    /** Opens the list of notes that sync has deleted. */
    'sync-open-trash': undefined
  }
}

const DISCONNECT =
  'Disconnecting stops sync for this local folder. Your local files stay here and the cloud vault is not deleted. You can reconnect later through the connection preview.'

const TINTS: Partial<Record<SyncStatusState, string>> = {
  synced: 'var(--success)',
  blocked: 'var(--danger)',
  error: 'var(--danger)',
}

const bringIntoView = (id: string) =>
  document.getElementById(id)?.scrollIntoView({ behavior: 'smooth', block: 'center' })

/** Brings the part into view that a status or the activity log asked for, once it has something to show. */
function useResolutionTarget(): void {
  const target = syncSessionStore((state) => state.syncResolutionTarget)
  useEffect(() => {
    if (!target) return
    const frame = requestAnimationFrame(() => {
      const id = `sync-${target === 'sync' ? 'status' : target}`
      if (!document.getElementById(id)?.clientHeight) return
      bringIntoView(id)
      syncSessionStore.getState().clearSyncResolution()
    })
    return () => cancelAnimationFrame(frame)
  })
}

interface StatusViewProps {
  isEndpointBusy: boolean
  gate(action: GatedAction): void
}

/** A connected folder: its state, what waits for the user, and what takes part. */
export function StatusView({ isEndpointBusy, gate }: StatusViewProps) {
  const store = syncSessionStore()
  const vaultPath = appStore((state) => state.vaultPath)
  const { syncing, syncProgress, syncControlPending, remoteVaults } = store
  const status = store.getSyncHealth()
  const failure = describeFailedResult(store.lastSyncResult, syncing)
  const state = failure ? 'error' : status.state
  const isPaused = store.isBindingPaused(vaultPath)
  const isLocked = !store.session?.vaultKey
  const remoteVault = remoteVaults.find(({ id }) => id === store.connectedVaultIdFor(vaultPath))
  useResolutionTarget()

  async function disconnect() {
    if (!(await confirmDialog('Disconnect this folder?', DISCONNECT))) return
    // The store holds the reason of a failure.
    await syncSessionStore
      .getState()
      .disconnectCurrentVault()
      .catch(() => {})
  }

  function explanation(): string {
    if (isLocked) return 'Enter your vault password on this device before Yorv can encrypt or decrypt synced changes.'
    if (failure) return failure.description
    if (state === 'synced') return 'All known syncable changes have converged with the cloud.'
    return isPaused
      ? 'Automatic triggers are off for this folder. Sync now runs once without unpausing.'
      : 'Yorv will not report this folder as synced until every authoritative check is clear.'
  }

  return (
    <div className={screen.page} data-testid="blob-sync-status">
      <section
        id="sync-status"
        className={styles.status}
        style={{ '--tint': isLocked ? 'var(--text-3)' : (TINTS[state] ?? 'var(--warning)') } as CSSProperties}
      >
        <header>
          {syncing ? <Spinner /> : <Icon of={isLocked ? Lock : state === 'synced' ? CircleCheck : TriangleAlert} />}
          <h2>{isLocked ? 'Unlock Sync to continue' : (failure?.title ?? status.label)}</h2>
          <p className={screen.about}>{explanation()}</p>
        </header>
        {failure && (
          <div className={screen.error} role="alert">
            <b>{failure.retrying ? 'Previous attempt failed' : 'Could not complete sync'}</b>
            <p>{failure.error}</p>
          </div>
        )}
        <div className={styles.remote}>
          <span>Remote vault: {remoteVault?.name}</span>
          <Button
            kind="plain"
            disabled={isEndpointBusy}
            data-tip={isEndpointBusy ? 'Wait for sync to stop before changing vaults' : 'Change remote vault'}
            onClick={() => void disconnect()}
          >
            Change
          </Button>
        </div>
        <RunControls failure={failure} gate={gate} />
        {syncing && syncProgress && syncProgress.total > 0 && <TransferProgress progress={syncProgress} />}
        <RunNotices />
        <div className={screen.actions}>
          <Button disabled={syncControlPending} onClick={() => void store.setSyncPaused(!isPaused).catch(() => {})}>
            {syncControlPending ? 'Saving...' : isPaused ? 'Resume automatic sync' : 'Pause automatic sync'}
          </Button>
          <Button kind="plain" disabled={syncControlPending} onClick={() => void disconnect()}>
            {syncControlPending ? 'Waiting for sync...' : 'Disconnect folder'}
          </Button>
        </div>
        <ErrorNotice text={store.connectionSetupError ?? store.errorMessage} />
      </section>
      <SyncedFileTypes />
      <ExcludedFoldersSection />
      <WaitingDecisions status={status} />
      <SkippedItems issues={status.eligibilityIssues} />
      <StorageState status={status} />
      <SyncTrashSection />
      <VersionHistorySection />
      <SyncActivityLog />
    </div>
  )
}

/** Deletions and conflicts that wait for the user. */
function WaitingDecisions({ status }: { status: SyncStatus }) {
  const store = syncSessionStore()
  const { pendingDeletionDecisions, unresolvedConflicts, lastSyncResult, conflictCenterAvailable } = store
  return (
    <>
      {!store.deletionDecisionsAvailable && (
        <ErrorNotice text="Deletion decisions are unavailable. Sync cannot report completion safely." />
      )}
      {pendingDeletionDecisions.length > 0 && (
        <div id="sync-deletions" className={screen.page}>
          {pendingDeletionDecisions.map((decision) => (
            <DeletionReviewCard
              key={[decision.direction, decision.status, decision.resolutionAction].join()}
              decision={decision}
              resolving={store.deletionDecisionResolving}
              onResolve={(group, resolution) => void store.resolveDeletionDecision(group, resolution)}
            />
          ))}
        </div>
      )}
      <div id="sync-conflicts" className={styles.conflicts}>
        <ConflictReviewSection
          conflicts={unresolvedConflicts}
          selected={store.selectedConflict}
          busy={store.conflictCenterBusy}
          available={conflictCenterAvailable}
          error={store.conflictCenterError}
          onReview={(id) => store.loadConflictDetail(id)}
          onResolve={(id, choice) => store.resolveConflict(id, choice)}
        />
        {lastSyncResult?.ok && <LastSyncResultSummary result={lastSyncResult} />}
        {status.reason === 'conflicts_present' && !unresolvedConflicts.length && conflictCenterAvailable && (
          <p className={screen.about}>
            Conflict copies remain in this folder. Open them beside their original notes, keep the content you want,
            then delete the extra copies.
          </p>
        )}
      </div>
    </>
  )
}

const SHOWN_ISSUES = 200

function SkippedItems({ issues }: { issues: SkipRecord[] }) {
  if (!issues.length) return null
  return (
    <section id="sync-skipped-files" className={screen.group}>
      <h3>Items that need attention before sync can converge</h3>
      <p className={screen.about}>Resolve the listed scan or eligibility issue, then sync again.</p>
      <ul className={styles.issues} tabIndex={0} aria-label="Skipped items">
        {issues.slice(0, SHOWN_ISSUES).map(({ side, scope, reason, path, bytes, sameAs }) => (
          <li key={`${side} ${scope} ${reason} ${path}`}>
            {path}
            <small>
              {reason === 'oversized' && bytes !== undefined && `${formatStorageSize(bytes)} - `}
              {describeSkipReason({ reason, sameAs })}
            </small>
          </li>
        ))}
        {issues.length > SHOWN_ISSUES && <li>+ {issues.length - SHOWN_ISSUES} more</li>}
      </ul>
    </section>
  )
}

function StorageState({ status }: { status: SyncStatus }) {
  const { accountInfo, quotaExceeded } = syncSessionStore()
  const account = accountInfo && {
    used: accountInfo.storageBytesUsed ?? 0,
    limit: accountInfo.storageLimit ?? null,
  }
  const full = account ?? quotaExceeded ?? status.quota ?? { used: 0, limit: null }
  const isFull = status.reason === 'quota_exceeded' || quotaExceeded !== null || status.quota !== null

  function freeSpace() {
    bringIntoView('sync-trash')
    sendWindowEvent('sync-open-trash')
  }

  return (
    <>
      {account && <VaultSizeCard {...account} />}
      {isFull && (
        <div id="sync-quota">
          <StorageFullCard used={full.used} limit={full.limit} onFreeSpace={freeSpace} />
        </div>
      )}
    </>
  )
}
