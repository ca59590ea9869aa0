import { ShieldCheck, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '#core/ui/index.ts'
import type { ConnectionReview, ConnectionSetupStatus, PreflightReview } from '#shared/sync/service/index.ts'
import { Busy } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import { countText } from '../count-text.ts'
import { formatByteSize } from '../settings/storage-size.ts'
import { describePlan, fileNameOfPath, includedTypes } from './plan-texts.ts'
import styles from './review.module.css'
import { SetupDialog } from './setup-dialog.tsx'

export type RunningSetup = Extract<ConnectionSetupStatus, { state: 'running' | 'cancel_requested' }>

interface ConnectionReviewDialogProps {
  review: ConnectionReview
  status: RunningSetup | null
  busy: boolean
  error: string | null
  onCancel(): void
  onConfirm(): void
  onChooseSeparateFolder(): void
  onCreateNewRemoteVault(): void
}

/** What the first sync will do to both sides, for the user to confirm. */
export function ConnectionReviewDialog(props: ConnectionReviewDialogProps) {
  const { review, status, busy, error } = props
  const { setup, plan } = review
  const isBlocked = !plan.mergeAllowed
  const { impact, confirm } = describePlan(plan)
  const isCanceling = status?.state === 'cancel_requested'
  const cancelText = isCanceling ? 'Cancel requested' : status ? 'Request cancel' : 'Cancel'
  const showsCounts = isBlocked || plan.risk === 'merge_safe' || plan.risk === 'merge_keep_both'

  return (
    <SetupDialog
      title="Review this sync connection"
      icon={isBlocked ? TriangleAlert : ShieldCheck}
      tone={isBlocked ? 'warning' : undefined}
      onClose={busy || status ? undefined : props.onCancel}
      error={error}
      footer={
        <>
          <Button kind="plain" disabled={busy || isCanceling} onClick={props.onCancel}>
            {cancelText}
          </Button>
          {!status && plan.remoteCount > 0 && (
            <Button disabled={busy} onClick={props.onCreateNewRemoteVault}>
              Create new cloud vault
            </Button>
          )}
          {!status && (
            <Button
              kind="main"
              data-first
              disabled={busy}
              onClick={isBlocked ? props.onChooseSeparateFolder : props.onConfirm}
            >
              {isBlocked ? separateFolderText(plan) : busy ? 'Starting safely...' : confirm}
            </Button>
          )}
        </>
      }
    >
      <p>
        Yorv inspected both sides without overwriting or deleting files. Review the exact endpoints and impact before
        continuing.
      </p>
      <div className={styles.sides}>
        <Side label="Local folder" name={fileNameOfPath(setup.localPath)} path={setup.localPath}>
          Inspected {countText(plan.localCount, 'syncable file')}, {formatByteSize(plan.inspectedBytes.local)}
        </Side>
        <Side label="Cloud vault" name={setup.remoteVaultName}>
          Inspected {countText(plan.remoteBlobCount, 'encrypted file')}, {formatByteSize(plan.inspectedBytes.remote)}
        </Side>
      </div>
      <div className={`${styles.impact} ${isBlocked ? styles.blocked : ''}`}>
        <p>{impact}</p>
        {showsCounts && (
          <ul className={styles.counts}>
            <li>{plan.counts.localOnly} local only</li>
            <li>{plan.counts.remoteOnly} cloud only</li>
            <li>{countText(plan.counts.collisions, 'collision')}</li>
            <li>{plan.counts.identical} identical</li>
          </ul>
        )}
      </div>
      <Included plan={plan} />
      <Comparison plan={plan} />
      {status && <RunStatus status={status} />}
    </SetupDialog>
  )
}

const separateFolderText = ({ risk }: PreflightReview) =>
  risk === 'upload_only' ? 'Choose an empty local folder' : 'Choose an empty folder'

const Side = ({ label, name, path, children }: { label: string; name: string; path?: string; children: ReactNode }) => (
  <section className={styles.side}>
    <span className="caption">{label}</span>
    <b>{name}</b>
    {path && <span className={screen.small}>{path}</span>}
    <span className={screen.small}>{children}</span>
  </section>
)

function Included({ plan }: { plan: PreflightReview }) {
  const { plannedTransferBytes: transfer, effectiveSettings, counts } = plan
  return (
    <details className={styles.details}>
      <summary>What is included</summary>
      <p>File types: {includedTypes(effectiveSettings)}</p>
      <p>
        Planned transfer: {formatByteSize(transfer.upload)} upload, {formatByteSize(transfer.download)} download
      </p>
      <p>Excluded folders: {effectiveSettings.excludedFolders.join(', ') || 'None'}</p>
      {counts.remoteDuplicates > 0 && (
        <p>
          {countText(
            counts.remoteDuplicates,
            'duplicate cloud path group requires',
            'duplicate cloud path groups require',
          )}{' '}
          repair.
        </p>
      )}
      {counts.remoteRecoveries > 0 && (
        <p>
          Yorv repaired {countText(counts.remoteRecoveries, 'cloud file')} from encrypted version history after their
          current stored data was missing. The damaged versions were preserved in history.
        </p>
      )}
    </details>
  )
}

function Comparison({ plan: { counts, riskyPathExamples: examples } }: { plan: PreflightReview }) {
  const { localOnly, remoteOnly, collisions, remoteDuplicates, remoteRecoveries } = counts
  if (!localOnly && !remoteOnly && !collisions && !remoteDuplicates && !remoteRecoveries) return null
  return (
    <details className={styles.details}>
      <summary>Show file comparison</summary>
      <PathList label="Local only" paths={examples.localOnly} />
      <PathList label="Cloud only" paths={examples.remoteOnly} />
      <PathList label="Different on both sides" paths={examples.collisions} />
      <PathList label="Duplicate cloud paths" paths={examples.remoteDuplicates} />
      <PathList label="Recovered from cloud history" paths={examples.remoteRecoveries} />
      {examples.hasMore && (
        <p>Showing up to {examples.limit} examples per category. The totals above include every path.</p>
      )}
    </details>
  )
}

const PathList = ({ label, paths = [] }: { label: string; paths?: string[] }) =>
  paths.length > 0 && (
    <section className={styles.paths}>
      <b>{label}</b>
      <ul>
        {paths.map((path) => (
          <li key={path}>
            <code>{path}</code>
          </li>
        ))}
      </ul>
    </section>
  )

function RunStatus({ status: { state, run } }: { status: RunningSetup }) {
  const isCanceling = state === 'cancel_requested'
  const { progress, phase } = run
  const done = progress && `${phase ?? 'Syncing'}: ${progress.current} of ${progress.total}`
  return (
    <div className={styles.running} role="status">
      <p className={screen.actions}>
        <Busy>{isCanceling ? 'Cancel requested' : 'Initial sync is running'}</Busy>
      </p>
      <p className={screen.small}>
        {isCanceling ? 'Waiting for the current operation to stop safely.' : (done ?? `Phase: ${phase ?? 'Starting'}`)}
      </p>
    </div>
  )
}
