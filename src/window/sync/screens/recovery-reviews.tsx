import { useCallback, useEffect, useState } from 'react'
import { findAppBridge } from '#core/runtime/index.ts'
import { Button, Callout } from '#core/ui/index.ts'
import { errorText } from '#shared/result.ts'
import type { RecoveryReview } from '#shared/sync/service/index.ts'
import { syncSessionStore } from '../account/index.ts'
import { ErrorNotice } from './notices.tsx'
import styles from './screens.module.css'

/** What an interrupted run of the blob engine has left half changed. It blocks sync, signed in or not. */
export function RecoveryReviews() {
  const [reviews, setReviews] = useState<RecoveryReview[]>([])
  const [recoveredFolder, setRecoveredFolder] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const activeRunId = syncSessionStore((state) => state.activeRun?.runId)

  const refresh = useCallback(
    () =>
      findAppBridge()
        ?.syncListRecoveryReviews?.()
        .then(setReviews, (failure: unknown) => setError(errorText(failure))),
    [],
  )
  useEffect(() => void refresh(), [refresh, activeRunId])

  async function keep(runId: string) {
    setBusy(true)
    setError(null)
    try {
      const answer = await findAppBridge()?.syncKeepWhatIsThere?.(runId)
      if (!answer?.ok) throw new Error(answer?.error)
      setRecoveredFolder(answer.folder)
      await refresh()
      await restoreAccount()
    } catch (failure) {
      setError(errorText(failure))
    }
    setBusy(false)
  }

  if (!reviews.length && !recoveredFolder && !error) return null
  return (
    <div className={styles.reviews} data-testid="sync-recovery-reviews">
      {reviews.map(({ runId, localPath, paths }) => (
        <Callout key={runId} kind="warning" title="An interrupted sync needs your review">
          <div className={styles.review}>
            <p>
              Yorv ended while it was changing these files, and can't tell which version you want. Sync is stopped until
              you decide.
            </p>
            <ul className={styles.paths} aria-label="Files to review">
              {paths.map((path) => (
                <li key={path}>{path}</li>
              ))}
            </ul>
            <p className={styles.small}>Local folder: {localPath}</p>
            <p>
              Your files stay as they are now. Other versions that were on their way are moved to a recovery folder;
              nothing is deleted.
            </p>
            <div className={styles.actions}>
              <Button disabled={isBusy} onClick={() => void keep(runId)}>
                Keep what is there
              </Button>
            </div>
          </div>
        </Callout>
      ))}
      {recoveredFolder && (
        <p className={styles.about} role="status">
          The other versions are in {recoveredFolder}
        </p>
      )}
      <ErrorNotice text={error} />
    </div>
  )
}

/** While a review was open, neither the session nor the state of sync could be read. */
async function restoreAccount(): Promise<void> {
  const { session, hydrateFromKeychain, hydrateSyncLifecycle } = syncSessionStore.getState()
  if (session) return void (await hydrateSyncLifecycle())
  syncSessionStore.setState({ hydrated: false })
  await hydrateFromKeychain()
}
