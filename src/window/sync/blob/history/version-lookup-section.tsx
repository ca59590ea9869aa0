import { History, RotateCcw } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { Button, Icon, Spinner, TextField } from '#core/ui/index.ts'
import { ErrorNotice } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import { countText } from '../count-text.ts'
import { confirmDialog } from '../../screens/confirm-dialog.ts'
import { FoldingSection } from '../settings/folding-section.tsx'
import styles from '../settings/settings.module.css'
import { formatStorageSize } from '../settings/storage-size.ts'
import { formatRelativeShort } from './relative-times.ts'
import { versionHistoryController } from './version-history-controller.ts'
import { ENCRYPTED_PATH, type VersionHistoryItem, versionHistoryStore } from './version-history-store.ts'

async function restore(item: VersionHistoryItem) {
  const { version, path } = item
  const question = `Restore version ${version}?\n\nThis will overwrite the current file at "${path}" and trigger a sync.`
  if (await confirmDialog('Restore version?', question)) await versionHistoryController.restoreInPlace(item)
}

/** Finds the versions of a file by its id at the service, also when the file itself is gone. */
export function VersionHistorySection() {
  const { status, items, errorMessage, busyVersion, currentBlobId } = versionHistoryStore()
  const [isOpen, setOpen] = useState(false)
  const isLoaded = status === 'loaded'
  return (
    <FoldingSection
      icon={History}
      title="Version History"
      fact={isLoaded && items.length > 0 ? countText(items.length, 'version') : undefined}
      isOpen={isOpen}
      onToggle={setOpen}
    >
      <p className={screen.about}>
        Previous versions of synced files are retained for 90 days. Open a note and use the editor menu to view its
        version history.
      </p>
      {(currentBlobId === null || status === 'error') && <LookUp />}
      {status === 'loading' && (
        <p role="status" className={screen.about}>
          <Spinner /> Loading versions...
        </p>
      )}
      {status === 'error' && <ErrorNotice text={errorMessage ?? 'Failed to load versions.'} />}
      {isLoaded && items.length === 0 && <p className={screen.about}>No previous versions found.</p>}
      {isLoaded && items.length > 0 && (
        <ul className={styles.rows} tabIndex={0} aria-label="Versions">
          {items.map((item) => {
            const { version, path, sizeBytes, createdAt } = item
            const isBusy = busyVersion === version
            return (
              <li key={version}>
                <span className="cut">
                  v{version} - {path}
                </span>
                <span className={styles.fact}>
                  {formatStorageSize(sizeBytes)} - {formatRelativeShort(createdAt)}
                </span>
                {path !== ENCRYPTED_PATH && (
                  <Button
                    kind="plain"
                    data-tip="Restore this version"
                    disabled={isBusy}
                    onClick={() => void restore(item)}
                  >
                    {isBusy ? <Spinner /> : <Icon of={RotateCcw} />}
                    Restore
                  </Button>
                )}
              </li>
            )
          })}
        </ul>
      )}
      {status !== 'error' && <ErrorNotice text={errorMessage} />}
    </FoldingSection>
  )
}

function LookUp() {
  const [typed, setTyped] = useState('')
  const blobId = typed.trim()
  function lookUp(event: FormEvent) {
    event.preventDefault()
    if (blobId) void versionHistoryController.loadVersions(blobId)
  }
  return (
    <form className={screen.inline} onSubmit={lookUp}>
      <TextField label="Blob ID" placeholder="Blob ID" value={typed} onChange={setTyped} />
      <Button type="submit" disabled={!blobId}>
        Look up
      </Button>
    </form>
  )
}
