import { ErrorNotice } from '../../screens/notices.tsx'
import { countText } from '../count-text.ts'
import type { SyncRunOutcome } from '../runs/run-outcome.ts'
import styles from './settings.module.css'

const LISTED = 5

const conflictsText = (count: number) => countText(count, 'conflict')

/** What the last run did. */
export function LastSyncResultSummary({ result }: { result: SyncRunOutcome }) {
  if (!result.ok) return <ErrorNotice text={result.error} />
  const { pull, push, conflictsResolved, autoMerged, deletionDecisions } = result
  const changes = [
    [push.uploaded.length, 'Uploaded'],
    [pull.downloaded.length, 'Downloaded'],
    [push.deleted.length, 'Deleted on server:'],
    [pull.locallyDeleted.length, 'Removed locally:'],
    [pull.renamed?.length ?? 0, 'Moved locally:'],
  ] as const
  const failures = pull.failed.length + push.failed.length
  const isQuiet =
    changes.every(([count]) => !count) &&
    !failures &&
    !pull.conflicts.length &&
    !conflictsResolved.length &&
    !autoMerged.length
  if (isQuiet)
    return deletionDecisions.converged ? (
      <p className={styles.summary}>Up to date - nothing changed.</p>
    ) : (
      <p className={`${styles.summary} ${styles.warning}`}>
        File transfers finished, but sync is waiting on a deletion decision.
      </p>
    )

  return (
    <div className={styles.summary}>
      {changes.map(
        ([count, name]) =>
          count > 0 && (
            <p key={name}>
              {name} {countText(count, 'file')}
            </p>
          ),
      )}
      {autoMerged.length > 0 && (
        <p className={styles.success}>{conflictsText(autoMerged.length)} auto-merged (non-overlapping edits).</p>
      )}
      {conflictsResolved.length > 0 && (
        <div className={styles.warning}>
          <p>
            {conflictsText(conflictsResolved.length)} preserved. Review Conflict Center to choose which version to keep.
          </p>
          <ul>
            {conflictsResolved.slice(0, LISTED).map(({ conflictCopyPath }) => (
              <li key={conflictCopyPath}>{conflictCopyPath}</li>
            ))}
            {conflictsResolved.length > LISTED && <li>+ {conflictsResolved.length - LISTED} more</li>}
          </ul>
        </div>
      )}
      {!conflictsResolved.length && pull.conflicts.length > 0 && (
        <p className={styles.warning}>{conflictsText(pull.conflicts.length)} - resolve manually</p>
      )}
      {failures > 0 && <p className={styles.danger}>{countText(failures, 'failure')} - will retry next sync</p>}
    </div>
  )
}
