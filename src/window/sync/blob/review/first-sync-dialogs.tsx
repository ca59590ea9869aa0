import { CircleCheck, TriangleAlert } from 'lucide-react'
import { Button } from '#core/ui/index.ts'
import type { ConnectionSetupStatus, RecoverConnectionRequest } from '#shared/sync/service/index.ts'
import screen from '../../screens/screens.module.css'
import { countText } from '../count-text.ts'
import { describeConnectionInspectionError } from '../status/sync-status.ts'
import { ConflictReviewSection, type ConflictReviewProps } from './conflict-review-section.tsx'
import type { RunningSetup } from './connection-review-dialog.tsx'
import styles from './review.module.css'
import { SetupDialog } from './setup-dialog.tsx'

interface DialogState {
  busy: boolean
  error: string | null
}

export function FirstSyncRunDialog({
  status: { state, run },
  busy,
  error,
  onCancel,
}: DialogState & { status: RunningSetup; onCancel(): void }) {
  const isCanceling = state === 'cancel_requested'
  return (
    <SetupDialog
      title={isCanceling ? 'Cancel requested' : 'Initial sync is running'}
      error={error}
      footer={
        <Button disabled={busy || isCanceling} onClick={onCancel}>
          {isCanceling ? 'Cancel requested' : 'Request cancel'}
        </Button>
      }
    >
      <p>
        {isCanceling
          ? 'Waiting for the current operation to stop safely. Keep Yorv open.'
          : 'Yorv will keep this setup visible until the run finishes or needs recovery.'}
      </p>
      <div className={styles.running} role="status">
        <p>Phase: {run.phase ?? 'Starting'}</p>
        {run.progress && (
          <p>
            Progress: {run.progress.current} of {run.progress.total}
          </p>
        )}
      </div>
    </SetupDialog>
  )
}

export type EndedSetup = Extract<ConnectionSetupStatus, { state: 'review_required' | 'recovery_required' }>

interface RecoveryDialogProps extends DialogState {
  status: EndedSetup
  onAction(action: RecoverConnectionRequest['action']): void
}

export function FirstSyncRecoveryDialog({ status, busy, error, onAction }: RecoveryDialogProps) {
  const { state, setup, message } = status
  const needsReview = state === 'review_required'
  const isActivating = setup.stage === 'activation_pending'
  const action = (name: RecoverConnectionRequest['action'], text: string, isMain = true) => (
    <Button
      kind={isMain ? 'main' : 'plain'}
      data-first={isMain || undefined}
      disabled={busy}
      onClick={() => onAction(name)}
    >
      {text}
    </Button>
  )
  return (
    <SetupDialog
      title={needsReview ? 'Review required before sync can continue' : 'Initial sync needs recovery'}
      icon={TriangleAlert}
      tone="warning"
      // The message of the status is often the store's error, too.
      error={error === message ? null : error}
      footer={
        <>
          {!isActivating && action('discard', 'Discard setup', false)}
          {!needsReview && !isActivating && action('resume', busy ? 'Working...' : 'Resume safely')}
          {isActivating && action('finalize', busy ? 'Finishing...' : 'Finish activation')}
          {needsReview && action('review', busy ? 'Inspecting...' : 'Review refreshed comparison')}
        </>
      }
    >
      <p>{describeConnectionInspectionError(message)}</p>
      <p className={screen.path}>Local folder: {setup.localPath}</p>
      {setup.recoveryArtifactPath && !isActivating && (
        <p>
          A legacy recovery snapshot was preserved for review. Yorv will not replace this folder from that snapshot.
        </p>
      )}
    </SetupDialog>
  )
}

interface CompleteDialogProps extends DialogState {
  completion: Extract<ConnectionSetupStatus, { state: 'activated' }>
  /** Null while the summary is shown. */
  conflicts: ConflictReviewProps | null
  onReviewConflicts(): void
  onBackToSummary(): void
  onDone(): void
}

export function FirstSyncCompleteDialog(props: CompleteDialogProps) {
  const { completion, conflicts, busy, error } = props
  const isBusy = busy || (conflicts?.busy ?? false)
  return (
    <SetupDialog
      title={conflicts ? 'Review preserved conflicts' : 'Sync is now on'}
      icon={conflicts ? TriangleAlert : CircleCheck}
      tone={conflicts ? 'warning' : 'success'}
      wide={conflicts !== null}
      error={error}
      footer={
        <>
          {conflicts && (
            <Button kind="plain" disabled={isBusy} onClick={props.onBackToSummary}>
              Back to summary
            </Button>
          )}
          <Button kind="main" data-first disabled={isBusy} onClick={props.onDone}>
            Done
          </Button>
        </>
      }
    >
      {conflicts ? (
        <>
          <p>Both versions are safe. Compare them below and choose what should remain as the current note.</p>
          <p className={screen.path}>{completion.localPath}</p>
          <PreservedConflicts {...conflicts} />
        </>
      ) : (
        <>
          <p>The first sync finished and this exact folder is now connected.</p>
          <p className={screen.path}>{completion.localPath}</p>
          <Summary counts={completion.counts} onReviewConflicts={props.onReviewConflicts} />
        </>
      )}
    </SetupDialog>
  )
}

function PreservedConflicts(props: ConflictReviewProps) {
  const { conflicts, busy, available, error } = props
  if (busy && !conflicts.length)
    return (
      <p className={screen.actions} role="status">
        Loading preserved conflicts...
      </p>
    )
  if (!conflicts.length && available && !error) return <p>All preserved conflicts have been reviewed.</p>
  return <ConflictReviewSection {...props} />
}

interface SummaryProps {
  counts: CompleteDialogProps['completion']['counts']
  onReviewConflicts(): void
}

function Summary({ counts, onReviewConflicts }: SummaryProps) {
  const { unavailableCloudFiles: unavailable = 0, conflictsPreserved } = counts
  return (
    <>
      {unavailable > 0 && (
        <p role="status">
          {countText(unavailable, 'cloud file')} could not be downloaded because their stored encrypted data is
          unavailable. Yorv preserved their cloud records and will retry them. No file was deleted.
        </p>
      )}
      <div className={styles.stats}>
        <SummaryStat label="Downloaded" value={counts.downloaded} />
        <SummaryStat label="Uploaded" value={counts.uploaded} />
        <SummaryStat label="Deleted locally" value={counts.deletedLocally} />
        <SummaryStat label="Deleted from cloud" value={counts.deletedFromCloud} />
        <SummaryStat
          label="Conflicts preserved"
          value={conflictsPreserved}
          onClick={conflictsPreserved > 0 ? onReviewConflicts : undefined}
        />
        <SummaryStat label="Auto-merged" value={counts.autoMerged} />
        {unavailable > 0 && <SummaryStat label="Cloud files unavailable" value={unavailable} />}
      </div>
    </>
  )
}

function SummaryStat({ label, value, onClick }: { label: string; value: number; onClick?(): void }) {
  const content = (
    <>
      <span>{label}</span>
      <b>{value}</b>
      {onClick && <em>Review</em>}
    </>
  )
  if (!onClick) return <div className={styles.stat}>{content}</div>
  return (
    <button
      type="button"
      className={styles.stat}
      aria-label={`Review ${countText(value, 'preserved conflict')}`}
      onClick={onClick}
    >
      {content}
    </button>
  )
}
