import { useState } from 'react'
import { Button, TextField } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { foundationSync } from '../../engine/control/foundation-sync.ts'
import { foundationSyncStore } from '../../engine/control/foundation-sync-store.ts'
import { previewIssueText } from '../../engine/control/sync-texts.ts'
import { MAX_VAULT_NAME_LENGTH } from '../../engine/protocol/cloud-vaults.ts'
import type { ConnectionPreviewRecord, PreviewIssue } from '../../engine/setup/index.ts'
import styles from '../screens.module.css'
import type { Act } from './use-panel-actions.ts'

interface ActionProps {
  isBusy: boolean
  act: Act
}

/** For a folder that isn't connected: the cloud vaults, and a new one. */
export function ConnectSection({ isBusy, act }: ActionProps) {
  const { vaults, catalogueLoaded: isLoaded, state } = foundationSyncStore()
  const [name, setName] = useState('My vault')
  const current = vaults.filter(({ engine }) => engine === 'foundation')
  const newName = name.trim()

  return (
    <>
      <section className={styles.group}>
        <h3>Connect an existing cloud vault</h3>
        {current.length ? (
          <div className={styles.actions}>
            {current.map(({ id, name: label, epoch }) => (
              <Button
                key={id}
                disabled={isBusy}
                onClick={() =>
                  void act(() => foundationSync.preview({ kind: 'existing', scope: { vaultId: id, epoch: epoch! } }))
                }
              >
                {label}
              </Button>
            ))}
          </div>
        ) : (
          (isLoaded || state === 'ready') && (
            <p className={styles.about}>{isLoaded ? 'No new-format cloud vaults yet.' : 'Looking for cloud vaults…'}</p>
          )
        )}
        {current.length < vaults.length && (
          <p className={styles.about}>
            Older cloud vaults are preserved. Their migration is not available in this build.
          </p>
        )}
      </section>
      <form
        className={styles.group}
        onSubmit={(event) => {
          event.preventDefault()
          const request = { operationId: crypto.randomUUID(), name: newName }
          void act(() => foundationSync.preview({ kind: 'new', request }))
        }}
      >
        <h3>Create a cloud vault</h3>
        <div className={styles.inline}>
          <TextField label="Cloud vault name" value={name} maxLength={MAX_VAULT_NAME_LENGTH} onChange={setName} />
          <Button type="submit" disabled={isBusy || !newName}>
            Preview connection
          </Button>
        </div>
      </form>
    </>
  )
}

/** Whether the name at the end of the path is meant, not that of a folder above it. */
const isOwnName = ({ spellings }: PreviewIssue) =>
  !spellings || pathBaseName(spellings.here) !== pathBaseName(spellings.there)

/** What connecting will do to the files of both sides. */
export function ConnectionPreview({ preview, isBusy, act }: ActionProps & { preview: ConnectionPreviewRecord }) {
  const isPrepared = foundationSyncStore((state) => state.prepared)
  const { remoteName, local, remote, counts, issues, approvable } = preview
  return (
    <section className={styles.group} data-testid="foundation-connection-preview">
      <h3>Review connection to {remoteName}</h3>
      {isPrepared ? (
        <>
          <p>
            {local.files} local files and {remote.files} cloud files in this updated comparison.
          </p>
          <p className={styles.about}>
            Earlier versions and file identities are preserved. Renamed paths, reused paths and differing versions may
            need a choice in the Conflict Center.
          </p>
        </>
      ) : (
        <>
          <p>
            {counts.local_only} local files to upload, {counts.remote_only} remote files to download, {counts.identical}{' '}
            identical.
          </p>
          <p className={styles.about}>
            {counts.collision + counts.remote_deleted} differences will be preserved for review.
          </p>
        </>
      )}
      {issues.length > 0 && (
        <ul className={styles.paths}>
          {issues.filter(isOwnName).map((issue) => (
            <li key={`${issue.code} ${issue.path}`}>{previewIssueText(issue)}</li>
          ))}
        </ul>
      )}
      <div className={styles.actions}>
        <Button kind="main" disabled={isBusy || !approvable} onClick={() => void act(() => foundationSync.connect())}>
          Connect and sync
        </Button>
        {!approvable && (
          <Button
            disabled={isBusy}
            onClick={() =>
              void act(() => (isPrepared ? foundationSync.reviewPrepared() : foundationSync.preview(preview.target)))
            }
          >
            Compare again
          </Button>
        )}
      </div>
    </section>
  )
}

/** The connection was approved, but not finished. */
export function PreparedConnection({ isBusy, act, hasChanged }: ActionProps & { hasChanged: boolean }) {
  return (
    <div className={styles.actions}>
      {!hasChanged && (
        <Button kind="main" disabled={isBusy} onClick={() => void act(() => foundationSync.connect())}>
          Resume connection
        </Button>
      )}
      <Button disabled={isBusy} onClick={() => void act(() => foundationSync.reviewPrepared())}>
        Review updated connection
      </Button>
    </div>
  )
}
