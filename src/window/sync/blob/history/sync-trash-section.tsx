import { RotateCcw, Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { onWindowEvent } from '#core/registry/window-events.ts'
import { Button, Icon, Spinner, VirtualList } from '#core/ui/index.ts'
import { ErrorNotice } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import { countText } from '../count-text.ts'
import { confirmDialog } from '../../screens/confirm-dialog.ts'
import { FoldingSection } from '../settings/folding-section.tsx'
import styles from '../settings/settings.module.css'
import { formatStorageSize } from '../settings/storage-size.ts'
import { syncTrashFacade } from '../trash/sync-trash-facade.ts'
import { type SyncTrashItem, syncTrashStore } from '../trash/sync-trash-store.ts'
import { formatHoursOrDaysAgo } from './relative-times.ts'

/** The service removes them then. */
const SYNC_TRASH_RETENTION_DAYS = 15

async function restore({ blobId, path }: SyncTrashItem) {
  const question = `Restore "${path}"?\n\nIt will reappear in your vault on the next sync.`
  if (await confirmDialog('Restore file?', question)) await syncTrashFacade.restore(blobId)
}

async function hardDelete({ blobId, path }: SyncTrashItem) {
  const question = `Permanently delete "${path}"?\n\nThis cannot be undone. The encrypted blob will be removed from the server immediately.`
  if (await confirmDialog('Permanently delete?', question)) await syncTrashFacade.hardDelete(blobId)
}

async function empty(count: number) {
  const question = `Permanently delete all ${count} item(s) in trash?\n\nThis cannot be undone.`
  if (await confirmDialog('Empty trash?', question)) await syncTrashFacade.emptyAll()
}

/** The notes that were deleted through sync and can still come back. */
export function SyncTrashSection() {
  const { status, items, undecryptable, errorMessage, busyId } = syncTrashStore()
  const [isOpen, setOpen] = useState(false)
  useEffect(() => onWindowEvent('sync-open-trash', () => setOpen(true)), [])
  useEffect(() => {
    // Since the last time, more may have been deleted, or another vault opened.
    if (isOpen) void syncTrashFacade.load()
  }, [isOpen])

  const count = items.length + undecryptable.length
  const size = formatStorageSize(items.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0))
  const isLoaded = status === 'loaded'
  return (
    <FoldingSection
      id="sync-trash"
      icon={Trash2}
      title="Trash"
      fact={isLoaded && count > 0 ? `${countText(count, 'item')} · ${size}` : undefined}
      isOpen={isOpen}
      onToggle={setOpen}
    >
      <p className={screen.about}>
        Deleted notes are kept for {SYNC_TRASH_RETENTION_DAYS} days, then permanently removed. Trash counts toward your
        storage - empty it to free space immediately.
      </p>
      {status === 'loading' && (
        <p role="status" className={screen.about}>
          <Spinner /> Loading...
        </p>
      )}
      {status === 'error' && <ErrorNotice text={errorMessage ?? 'Failed to load trash.'} />}
      {isLoaded && count === 0 && <p className={screen.about}>Trash is empty.</p>}
      {isLoaded && items.length > 0 && (
        <VirtualList
          className={styles.rows}
          role="list"
          tabIndex={0}
          aria-label="Deleted notes"
          items={items}
          rowHeight="var(--control)"
          keyOf={({ blobId }) => blobId}
        >
          {(item) => {
            const isBusy = busyId === item.blobId
            return (
              <div role="listitem">
                <span className="cut">{item.path}</span>
                <span className={styles.fact}>
                  {formatStorageSize(item.sizeBytes)} · deleted {formatHoursOrDaysAgo(item.deletedAt)}
                </span>
                <Button kind="plain" data-tip="Restore" disabled={isBusy} onClick={() => void restore(item)}>
                  {isBusy ? <Spinner /> : <Icon of={RotateCcw} />}
                  Restore
                </Button>
                <Button kind="plain" data-tip="Delete forever" disabled={isBusy} onClick={() => void hardDelete(item)}>
                  Delete
                </Button>
              </div>
            )
          }}
        </VirtualList>
      )}
      {undecryptable.length > 0 && (
        <p className={screen.about}>
          {countText(undecryptable.length, 'item')} could not be decrypted on this device. They are still in trash and
          will be purged when the retention window expires.
        </p>
      )}
      {status !== 'error' && <ErrorNotice text={errorMessage} />}
      {isLoaded && count > 0 && (
        <div className={screen.actions}>
          <Button disabled={busyId !== null} onClick={() => void empty(count)}>
            {busyId === '__all__' && <Spinner />}
            Empty trash
          </Button>
        </div>
      )}
    </FoldingSection>
  )
}
