import { ErrorNotice } from '../../screens/notices.tsx'
import { countText } from '../count-text.ts'
import type { SyncRunOutcome } from '../runs/run-outcome.ts'
import styles from './settings.module.css'

const LISTED = 5

const conflictsText = (count: number) => countText(count, 'conflict')

function Listed({ texts }: { texts: readonly string[] }) {
  return (
    <ul>
      {texts.slice(0, LISTED).map((text) => (
        <li key={text}>{text}</li>
      ))}
      {texts.length > LISTED && <li>+ {texts.length - LISTED} more</li>}
    </ul>
  )
}

/** The path, unless the file's sealed name is what can't be read. */
const nameOf = ({ path }: { path: string }) => (path.startsWith('<blob:') ? 'A file with an unreadable name' : path)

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
  const failed = [...pull.failed, ...push.failed]
  const isQuiet =
    changes.every(([count]) => !count) &&
    !failed.length &&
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
          <Listed texts={conflictsResolved.map(({ conflictCopyPath }) => conflictCopyPath)} />
        </div>
      )}
      {!conflictsResolved.length && pull.conflicts.length > 0 && (
        <p className={styles.warning}>{conflictsText(pull.conflicts.length)} - resolve manually</p>
      )}
      {failed.length > 0 && (
        <div className={styles.danger}>
          <p>{countText(failed.length, 'failure')} - will retry next sync</p>
          <Listed texts={[...new Set(failed.map(nameOf))]} />
        </div>
      )}
    </div>
  )
}
