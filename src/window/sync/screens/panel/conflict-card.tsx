import { useState } from 'react'
import { Button, Card } from '#core/ui/index.ts'
import { foundationSync } from '../../engine/control/foundation-sync.ts'
import { foundationSyncStore } from '../../engine/control/foundation-sync-store.ts'
import { syncErrorMessage } from '../../engine/control/sync-texts.ts'
import type { ReviewVersion, ReviewView } from '../../engine/apply/index.ts'
import styles from '../screens.module.css'
import type { Act } from './use-panel-actions.ts'

const PAGE_SIZE = 10
const READABLE = /\.(md|markdown|txt|json)$/i

/** A note that was locked or unlocked is another file since, so its old one seems to be deleted. */
const REPLACED = {
  locked:
    'This note was protected with a password meanwhile. If you use “Deleted”, only the locked note stays, without the words of the other version. If you use the other version, it becomes an extra note that can be read without a password.',
  plain:
    'The password of this note was removed meanwhile. If you use “Deleted”, only the readable note stays, without the words of the other version. If you use the other version, it becomes an extra locked note.',
}

interface ConflictCardProps {
  review: ReviewView
  isBusy: boolean
  act: Act
}

/** Shows a conflict with its versions. The user can choose a version once its content was shown. */
export function ConflictCard({ review, isBusy, act }: ConflictCardProps) {
  const { versions, localVersionId, remoteRevision, path, replacedBy } = review
  const failure = foundationSyncStore((state) => state.reviewFailure)
  const local = versions.find(({ id }) => id === localVersionId)
  const remote = versions.find(({ labels }) => labels.includes(`Remote version ${remoteRevision}`))
  const others = versions.filter((version) => version !== local && version !== remote)
  const canKeepBoth = local && remote && local !== remote && !local.deleted && !remote.deleted
  const shown = { review, isBusy, act }

  return (
    <Card className={styles.conflict} data-testid="foundation-conflict">
      <h3>{path ?? 'Deleted file'}</h3>
      {failure && (
        <p className={styles.error} role="alert">
          {syncErrorMessage(failure)}
        </p>
      )}
      {replacedBy && <p>{REPLACED[replacedBy]}</p>}
      {canKeepBoth && (
        <div className={styles.both}>
          <Button
            kind="main"
            disabled={isBusy}
            onClick={() =>
              void act(() =>
                foundationSync.resolve(review, {
                  kind: 'keep_both',
                  primaryVersionId: local.id,
                  copyVersionId: remote.id,
                }),
              )
            }
          >
            Keep both
          </Button>
          <p className={styles.about}>
            Keep this device's version in this note and save the remote version as an extra note.
          </p>
        </div>
      )}
      <div className={styles.versions}>
        {local && <Version {...shown} title="This device" version={local} />}
        {remote && remote !== local && <Version {...shown} title="Remote version" version={remote} />}
      </div>
      {others.length > 0 && <OtherVersions key={review.token} {...shown} versions={others} />}
    </Card>
  )
}

function OtherVersions({ versions, ...shown }: ConflictCardProps & { versions: ReviewVersion[] }) {
  const [wanted, setPage] = useState(0)
  const lastPage = Math.ceil(versions.length / PAGE_SIZE) - 1
  const page = Math.min(wanted, lastPage)
  const start = page * PAGE_SIZE
  const end = Math.min(start + PAGE_SIZE, versions.length)
  return (
    <details>
      <summary>Other preserved versions ({versions.length})</summary>
      <div className={styles.versions}>
        {versions.slice(start, end).map((version) => (
          <Version key={version.id} {...shown} title={version.labels.join(', ')} version={version} />
        ))}
      </div>
      {lastPage > 0 && (
        <div className={styles.pages}>
          <Button kind="plain" data-repeats disabled={shown.isBusy || page === 0} onClick={() => setPage(page - 1)}>
            Previous versions
          </Button>
          <span>
            Versions {start + 1}-{end} of {versions.length}
          </span>
          <Button
            kind="plain"
            data-repeats
            disabled={shown.isBusy || page === lastPage}
            onClick={() => setPage(page + 1)}
          >
            Next versions
          </Button>
        </div>
      )}
    </details>
  )
}

function contentOf({ deleted, previewLoaded, plaintext, previewStart, path, bytes }: ReviewVersion): string {
  if (deleted) return 'Deleted'
  if (!previewLoaded) return `${bytes.toLocaleString()} bytes. Preview available on request.`
  if (!plaintext || !READABLE.test(path ?? '')) return `${bytes} bytes`
  return (previewStart > 0 ? '…\n' : '') + new TextDecoder().decode(plaintext)
}

function Version({
  review,
  isBusy,
  act,
  title,
  version,
}: ConflictCardProps & { title: string; version: ReviewVersion }) {
  const { id, path, previewLoaded, previewTruncated } = version
  const content = contentOf(version)
  return (
    <section className={styles.version}>
      <h4>{title}</h4>
      {path && <p className={styles.path}>{path}</p>}
      {previewLoaded ? (
        <pre tabIndex={0}>{content}</pre>
      ) : (
        <>
          <p className={styles.about}>{content}</p>
          <Button disabled={isBusy} onClick={() => void act(() => foundationSync.reviewVersion(review, id))}>
            Preview this version
          </Button>
        </>
      )}
      {previewTruncated && (
        <p className={styles.about}>Preview shortened. Your choice keeps the complete saved version.</p>
      )}
      <Button
        disabled={isBusy || !previewLoaded}
        onClick={() => void act(() => foundationSync.resolve(review, { kind: 'version', versionId: id }))}
      >
        Use this version
      </Button>
    </section>
  )
}
