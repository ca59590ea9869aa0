import type { CSSProperties } from 'react'
import { Icon, lifecycleBucketColor } from '#core/ui/index.ts'
import { BUCKET_TEXTS, LIFECYCLE_BUCKET_ICONS } from './bucket-texts.ts'
import styles from './lifecycle.module.css'
import { SelectAll, SortToggle } from './list-tools.tsx'
import type { LifecycleList } from './use-lifecycle-list.ts'

interface Figure {
  label: string
  value: string | number
  isLit?: boolean
}

/** Counts the tasks of the notes that were already read. */
export function countTasks({ progress }: LifecycleList) {
  let [checked, total] = [0, 0]
  for (const tasks of progress.values()) {
    checked += tasks.checked
    total += tasks.total
  }
  return { checked, total }
}

function figuresOf(list: LifecycleList): Figure[] {
  const { bucket, stats, empty } = list
  const { checked, total } = countTasks(list)
  const oldest = { label: 'Oldest', value: `${stats.oldestDays}d` }
  if (bucket === 'active') {
    return [
      { label: 'In flight', value: stats.count },
      { label: 'Tasks', value: total ? `${checked}/${total}` : '-' },
      { label: 'Last edit', value: stats.newestDays ? `${stats.newestDays}d` : 'today' },
    ]
  }
  return [
    { label: bucket === 'inbox' ? 'Pending' : 'Resting', value: stats.count },
    oldest,
    { label: 'Empty', value: empty.size, isLit: bucket === 'inbox' && empty.size > 0 },
  ]
}

export function BucketHeader({ list }: { list: LifecycleList }) {
  const { bucket, stats, notes, selected } = list
  const { title, subtitle, description } = BUCKET_TEXTS[bucket]
  return (
    <>
      <p className={styles.subtitle}>{subtitle}</p>
      <header className={styles.head} style={{ '--tint': lifecycleBucketColor(bucket) } as CSSProperties}>
        <span className={styles.tile}>
          <Icon of={LIFECYCLE_BUCKET_ICONS[bucket]} />
        </span>
        <div>
          <h2>
            {title}
            <small className="number">
              {stats.count} {stats.count === 1 ? 'note' : 'notes'}
            </small>
          </h2>
          <p>{description}</p>
        </div>
        <dl>
          {figuresOf(list).map(({ label, value, isLit }) => (
            <div key={label}>
              <dt className="caption">{label}</dt>
              <dd className={`number ${isLit ? styles.lit : ''}`}>{value}</dd>
            </div>
          ))}
        </dl>
      </header>
      {notes.length > 0 && (
        <div className={styles.tools}>
          <SelectAll list={list} />
          {selected.size > 0 && <span className="number">{selected.size} selected</span>}
          <SortToggle list={list} />
        </div>
      )}
    </>
  )
}
