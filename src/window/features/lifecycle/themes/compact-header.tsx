import type { CSSProperties } from 'react'
import { Icon, lifecycleBucketColor } from '#core/ui/index.ts'
import { countTasks } from '../bucket-header.tsx'
import { LIFECYCLE_BUCKET_ICONS } from '../bucket-texts.ts'
import { CheckedPart, SelectAll, SortToggle } from '../list-tools.tsx'
import type { LifecycleList } from '../use-lifecycle-list.ts'
import styles from './themes.module.css'

/** A header of one line, for themes in which the list itself matters most. */
export function CompactHeader({ list }: { list: LifecycleList }) {
  const { bucket, stats, notes, empty } = list
  const { count, newestDays, oldestDays } = stats
  const tasks = countTasks(list)
  const newest = newestDays ? `newest ${newestDays}d ago` : 'edited today'
  return (
    <header className={styles.compact} style={{ '--tint': lifecycleBucketColor(bucket) } as CSSProperties}>
      {notes.length > 0 && <SelectAll list={list} />}
      <span className={styles.tile}>
        <Icon of={LIFECYCLE_BUCKET_ICONS[bucket]} />
      </span>
      <b className="number">
        {count} {count === 1 ? 'note' : 'notes'}
      </b>
      {count > 0 && <span>{bucket === 'active' ? newest : `oldest ${oldestDays}d`}</span>}
      {tasks.total > 0 && bucket !== 'idle' && (
        <span className="number">
          {tasks.checked}/{tasks.total}
          <CheckedPart {...tasks} />
        </span>
      )}
      {bucket === 'inbox' && empty.size > 0 && <span>{empty.size} empty</span>}
      <SortToggle list={list} />
    </header>
  )
}
