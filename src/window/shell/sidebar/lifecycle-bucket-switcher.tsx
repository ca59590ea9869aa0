import { useDeferredValue, useMemo } from 'react'
import { dashboardController, navigationController, appStore } from '#core/workspace/index.ts'
import { hapticLight } from '#core/platform/index.ts'
import { mainViews } from '#core/registry/views.ts'
import { noteLifecycleBucket, type NoteRecord } from '#core/note-files/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { Dot, lifecycleBucketColor } from '#core/ui/index.ts'

const BUCKETS = [
  { id: 'inbox', label: 'INBOX' },
  { id: 'active', label: 'ACTIVE' },
  { id: 'idle', label: 'BACKGROUND' },
] as const

export function countBuckets(notes: readonly NoteRecord[], thresholdDays: number, now = Date.now()) {
  const counts = { inbox: 0, active: 0, idle: 0 }
  for (const note of notes) if (!note.isDirectory) counts[noteLifecycleBucket(note, thresholdDays, now)]++
  return counts
}

/** Counts the notes of a bucket. It is a component of its own, since each save makes it count again. */
function Count({ bucket }: { bucket: keyof ReturnType<typeof countBuckets> }) {
  const notes = useDeferredValue(appStore((state) => state.notes))
  const threshold = settingsStore((state) => state.getSetting('files.lifecycleThresholdDays')) || 5
  const counts = useMemo(() => countBuckets(notes, threshold), [notes, threshold])
  return <span className="count number">{counts[bucket]}</span>
}

interface LifecycleBucketSwitcherProps {
  onAfterSelect?(): void
  /** Leaves out the counts. */
  dense?: boolean
}

/** Buttons that show the notes of each bucket. A second click returns to the files. */
export function LifecycleBucketSwitcher({ onAfterSelect, dense = false }: LifecycleBucketSwitcherProps) {
  const view = appStore((state) => state.currentView)
  function choose(id: (typeof BUCKETS)[number]['id']) {
    void hapticLight()
    dashboardController.lifecycleBucketViewed(id)
    navigationController.setCurrentView(view === `lifecycle:${id}` ? 'files' : `lifecycle:${id}`)
    onAfterSelect?.()
  }
  if (!mainViews.find('lifecycle:inbox')) return null
  return (
    <div className={`sidebar-buckets ${dense ? '' : 'full'}`} data-tour-target="lifecycle-buckets">
      {BUCKETS.map(({ id, label }) => (
        <button key={id} type="button" aria-pressed={view === `lifecycle:${id}`} onClick={() => choose(id)}>
          <Dot tint={lifecycleBucketColor(id)} />
          {dense ? id : label}
          {!dense && <Count bucket={id} />}
        </button>
      ))}
    </div>
  )
}
