import { Activity } from 'lucide-react'
import { useEffect, useState } from 'react'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Button, Dot, Spinner } from '#core/ui/index.ts'
import { appStore } from '#core/workspace/index.ts'
import type { SyncActivityEntry } from '#shared/sync/service/index.ts'
import { isSameBinding, openBinding } from '../../account/open-vault.ts'
import { syncSessionStore } from '../../account/index.ts'
import { ErrorNotice } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import { countText } from '../count-text.ts'
import {
  describeSyncActivity,
  groupActivityByDay,
  syncActivityOutcomeColor,
  type SyncReviewPart,
  syncReviewSummaryParts,
} from '../settings/activity-texts.ts'
import { FoldingSection } from '../settings/folding-section.tsx'
import { formatJustNowOrTime } from './relative-times.ts'
import styles from './sync-activity-log.module.css'

const REVIEWS: Record<SyncReviewPart, string> = {
  conflicts: 'Review conflicts',
  deletions: 'Review deletion choices',
  trash: 'Open Trash',
  recovery: 'Review recovery',
}

/** The history may have been loaded for a vault that is not open any more. */
const isOfOpenVault = () => {
  const state = syncSessionStore.getState()
  const binding = openBinding(state)
  return binding !== null && isSameBinding(state.syncHistoryBinding, binding)
}

function review(part: SyncReviewPart) {
  if (!isOfOpenVault()) return
  if (part !== 'trash') return syncSessionStore.getState().openSyncResolution(part === 'recovery' ? 'sync' : part)
  document.getElementById('sync-trash')?.scrollIntoView({ behavior: 'smooth', block: 'center' })
  sendWindowEvent('sync-open-trash')
}

/** What the last sync runs of the open vault did. */
export function SyncActivityLog() {
  const store = syncSessionStore()
  const vaultPath = appStore((state) => state.vaultPath)
  const connectedId = store.connectedVaultIdFor(vaultPath)
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    void syncSessionStore.getState().refreshSyncActivityHistory()
  }, [vaultPath, connectedId])

  const { syncHistoryLoading: isLoading, syncHistoryAvailable: isAvailable, syncHistoryError: error } = store
  const entries = isOfOpenVault() ? store.syncHistoryEntries : []
  const damaged = store.syncHistoryIgnoredCorruptEntries
  return (
    <FoldingSection
      icon={Activity}
      title="Activity Log"
      fact={entries.length || undefined}
      isOpen={isOpen}
      onToggle={setOpen}
    >
      {isLoading && (
        <p role="status" className={screen.about}>
          <Spinner /> Loading activity...
        </p>
      )}
      {!isLoading && !isAvailable && <ErrorNotice text={error ?? 'Sync activity history is unavailable.'} />}
      {!isLoading && isAvailable && entries.length === 0 && (
        <p className={screen.about}>No sync activity in the last 14 days.</p>
      )}
      {isAvailable && damaged > 0 && (
        <p className={screen.about}>
          {countText(damaged, 'damaged entry was', 'damaged entries were')} ignored. Sync is unaffected.
        </p>
      )}
      {isAvailable && entries.length > 0 && (
        <>
          <div className={styles.log} role="region" aria-label="Sync activity" tabIndex={0}>
            {groupActivityByDay(entries).map(({ dayKey, label, entries: ofDay }) => (
              <section key={dayKey}>
                <h4>{label}</h4>
                {ofDay.map((entry) => (
                  <ActivityRow key={entry.id} entry={entry} />
                ))}
              </section>
            ))}
          </div>
          <div className={screen.actions}>
            <Button onClick={() => void store.clearSyncActivityHistory()}>Clear log</Button>
          </div>
        </>
      )}
      {isAvailable && <ErrorNotice text={error} />}
    </FoldingSection>
  )
}

function ActivityRow({ entry }: { entry: SyncActivityEntry }) {
  const { endpointKind, trigger, createdAt, runId } = entry
  const connection = endpointKind === 'provisional' ? 'Staged connection' : 'Current connection'
  return (
    <div className={styles.entry}>
      <Dot tint={syncActivityOutcomeColor(entry)} />
      <div>
        <p>{describeSyncActivity(entry)}</p>
        <p className={screen.small}>
          {[connection, trigger ?? 'system', formatJustNowOrTime(createdAt), `run ${runId.slice(-8)}`].join(' · ')}
        </p>
        {syncReviewSummaryParts(entry).map((part) => (
          <Button key={part} kind="plain" onClick={() => review(part)}>
            {REVIEWS[part]}
          </Button>
        ))}
      </div>
    </div>
  )
}
