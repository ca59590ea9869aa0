import { ChevronRight, History, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { dateFormat } from '#core/language/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { Button, EmptyState, Icon, IconButton, Modal, Spinner } from '#core/ui/index.ts'
import { StoredText } from '#shared/notes/index.ts'
import { formatByteSize } from '../settings/storage-size.ts'
import { LineDiffView } from './line-diff-view.tsx'
import { versionHistoryController, type VersionWriter } from './version-history-controller.ts'
import { NO_HISTORY, type VersionHistoryItem, versionHistoryStore } from './version-history-store.ts'
import styles from './version-history-panel.module.css'

export interface VersionHistoryPanelProps {
  notePath: string
  noteTitle: string
  /** The editor's text. */
  currentContent: string
  /** Saves what the editor holds; false when that failed. */
  onSave(): Promise<boolean>
  /** Puts a revision in the place of the editor's text, and saves it. */
  write: VersionWriter
  onClose(): void
}

interface OpenedVersion {
  item: VersionHistoryItem
  text: string
}

const clear = () => versionHistoryStore.setState(NO_HISTORY)

const fail = (errorMessage: string) => versionHistoryStore.setState({ status: 'error', errorMessage })

/** Lists the revisions of the note for as long as the panel shows it. */
function useHistoryOf(notePath: string): void {
  useEffect(() => {
    let isShown = true
    clear()
    trackEvent('version_history_opened', { source: 'editor' })
    void (async () => {
      try {
        const blobId = (await findAppBridge()?.syncGetBlobId?.(notePath)) ?? null
        if (!isShown) return
        if (blobId) await versionHistoryController.loadVersions(blobId)
        else fail('This note does not have synced version history yet.')
      } catch {
        if (isShown) fail('Version history could not be opened.')
      }
    })()
    return () => {
      isShown = false
      clear()
    }
  }, [notePath])
}

/** The revisions of a note that the sync service keeps: compared with the editor's text, and restored. */
export function VersionHistoryPanel(props: VersionHistoryPanelProps) {
  const { notePath, noteTitle, currentContent, onSave, write, onClose } = props
  const { status, items, errorMessage } = versionHistoryStore()
  const [selected, setSelected] = useState<VersionHistoryItem | null>(null)
  const [opened, setOpened] = useState<OpenedVersion | null>(null)
  const [isRestoring, setRestoring] = useState(false)
  useHistoryOf(notePath)

  async function select(item: VersionHistoryItem) {
    setSelected(item)
    setOpened(null)
    const text = await versionHistoryController.loadVersionContent(item)
    if (text === null) return
    setOpened({ item, text: new StoredText(text).text })
    trackEvent('version_history_revision_compared')
  }

  async function restore({ item }: OpenedVersion) {
    setRestoring(true)
    try {
      if (!(await onSave())) {
        const message = 'Yorv could not save the current editor content, so nothing was restored.'
        return versionHistoryStore.setState({ errorMessage: message })
      }
      if (!(await versionHistoryController.restoreVersion(item, notePath, write))) return
      trackEvent('version_history_revision_restored')
      onClose()
    } finally {
      setRestoring(false)
    }
  }

  return (
    <Modal
      label="Version History"
      className={styles.panel}
      blockEscape={isRestoring}
      blockOutsideClick={isRestoring}
      onClose={onClose}
    >
      <header>
        <Icon of={History} />
        <div>
          <h2>Version History</h2>
          <p className="cut">{noteTitle}</p>
        </div>
        <IconButton icon={X} label="Close version history" disabled={isRestoring} onClick={onClose} />
      </header>
      <div className={styles.body}>
        <RevisionList selected={selected} isDisabled={isRestoring} onSelect={(item) => void select(item)} />
        <div className={styles.comparison}>
          {opened ? (
            <>
              <LineDiffView
                className={styles.diff}
                before={currentContent}
                after={opened.text}
                beforeLabel="Current editor"
                afterLabel={labelOf(opened.item)}
              />
              {errorMessage && status !== 'error' && <Failure text={errorMessage} />}
              <RestoreQuestion
                key={opened.item.version}
                label={labelOf(opened.item)}
                isRestoring={isRestoring}
                onRestore={() => void restore(opened)}
              />
            </>
          ) : (
            <>
              {status === 'loaded' && items.length > 0 && (
                <EmptyState icon={History} title="Select a revision to compare">
                  Yorv decrypts the selected revision locally and highlights exactly what would change before
                  restoration.
                </EmptyState>
              )}
              {(status === 'error' || (status === 'loaded' && !items.length)) && (
                <EmptyState icon={History} title="Nothing to compare yet" />
              )}
              {errorMessage && status !== 'error' && <Failure text={errorMessage} />}
            </>
          )}
        </div>
      </div>
    </Modal>
  )
}

const formatVersionTimestamp = dateFormat({
  month: 'short',
  day: 'numeric',
  year: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
})

const labelOf = ({ version, createdAt }: VersionHistoryItem) => `v${version} - ${formatVersionTimestamp(createdAt)}`

const Failure = ({ text }: { text: string }) => (
  <p role="alert" className={styles.failure}>
    {text}
  </p>
)

interface RevisionListProps {
  selected: VersionHistoryItem | null
  isDisabled: boolean
  onSelect(item: VersionHistoryItem): void
}

function RevisionList({ selected, isDisabled, onSelect }: RevisionListProps) {
  const { status, items, errorMessage, busyVersion } = versionHistoryStore()
  return (
    <div className={styles.revisions}>
      <p className={styles.note}>
        Synced revisions are retained for 90 days. Restoring creates a new revision, so later history remains available.
      </p>
      {status === 'loading' && (
        <p role="status" className={styles.note}>
          <Spinner /> Loading revisions...
        </p>
      )}
      {status === 'error' && errorMessage && <Failure text={errorMessage} />}
      {status === 'loaded' && items.length === 0 && <p className={styles.note}>No previous revisions found.</p>}
      {status === 'loaded' &&
        items.map((item) => (
          <button
            key={item.version}
            type="button"
            aria-pressed={item === selected}
            disabled={isDisabled || busyVersion !== null}
            onClick={() => onSelect(item)}
          >
            <b>v{item.version}</b>
            {item.version === busyVersion ? <Spinner /> : <Icon of={ChevronRight} />}
            <span>{formatVersionTimestamp(item.createdAt)}</span>
            <span>{formatByteSize(item.sizeBytes)}</span>
          </button>
        ))}
    </div>
  )
}

function RestoreQuestion(props: { label: string; isRestoring: boolean; onRestore(): void }) {
  const { label, isRestoring, onRestore } = props
  const [isAsking, setAsking] = useState(false)
  if (!isAsking)
    return (
      <footer>
        <Button onClick={() => setAsking(true)}>Restore this revision</Button>
      </footer>
    )
  return (
    <footer>
      <p>
        Restore {label}? Yorv will sync the current content first, then restore this revision as the newest version.
      </p>
      <Button kind="plain" disabled={isRestoring} onClick={() => setAsking(false)}>
        Cancel
      </Button>
      <Button kind="main" disabled={isRestoring} onClick={onRestore}>
        {isRestoring && <Spinner />}
        Restore revision
      </Button>
    </footer>
  )
}
