import { Clock, Star, Trash2, Undo2, Zap } from 'lucide-react'
import type { CSSProperties } from 'react'
import type { NoteRecord } from '#core/note-files/index.ts'
import { Badge, Dot, fileKindStyle, Icon, IconButton, lifecycleBucketColor } from '#core/ui/index.ts'
import { appStore, bookmarksController } from '#core/workspace/index.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { groupLifecycleNotes, isUntitled } from './group-lifecycle-notes.ts'
import styles from './lifecycle.module.css'
import { CheckedPart } from './list-tools.tsx'
import { daysSinceCreated, formatDaysAgo } from './note-age.ts'
import { SelectionCheckbox } from './selection-checkbox.tsx'
import type { LifecycleList } from './use-lifecycle-list.ts'

interface RowProps {
  note: NoteRecord
  list: LifecycleList
}

function BucketAction({ note: { path }, list }: RowProps) {
  if (list.bucket === 'active')
    return <IconButton icon={Undo2} label="Move to Inbox" onClick={() => void list.moveTo(path, 'inbox')} />
  const label = list.bucket === 'inbox' ? 'Activate' : 'Wake (move to Active)'
  return <IconButton icon={Zap} label={label} onClick={() => void list.activate(path)} />
}

function LifecycleRow({ note, list }: RowProps) {
  const { path } = note
  const isBookmarked = appStore((state) => state.bookmarks.includes(path))
  const isEmpty = list.empty.has(path)
  const hasNoName = isEmpty && isUntitled(note)
  const name = withoutNoteSuffix(note.name)
  const tasks = list.progress.get(path)
  const kind = fileKindStyle(path)
  const isOrdinary = kind.color === 'var(--accent-primary)'
  const isSelected = list.selected.has(path)
  return (
    <li
      className={`${styles.row} ${isEmpty ? styles.empty : ''} ${list.activating === path ? styles.waking : ''}`}
      data-selected={isSelected || undefined}
    >
      {list.selected.size > 0 ? (
        <span className={styles.kind}>
          <SelectionCheckbox
            label={`Select ${name}`}
            selected={isSelected}
            onToggle={(event) => list.select(path, event)}
          />
        </span>
      ) : (
        <span className={styles.kind} style={isOrdinary ? undefined : { color: kind.color, background: kind.bg }}>
          <Icon of={kind.Icon} />
        </span>
      )}
      <button type="button" className={styles.open} onClick={(event) => list.press(path, event)}>
        <span className="cut">{hasNoName ? '(empty note)' : name}</span>
        <small>
          <Icon of={Clock} />
          <span className={`${styles.age} number`}>{formatDaysAgo(daysSinceCreated(note))}</span>
          {tasks && (
            <span className={`${styles.tasks} number`}>
              {tasks.checked}/{tasks.total}
              <CheckedPart {...tasks} />
            </span>
          )}
        </small>
      </button>
      {isEmpty && !hasNoName && <Badge>Empty</Badge>}
      <div className={styles.actions}>
        <BucketAction note={note} list={list} />
        <IconButton
          icon={Star}
          label="Bookmark"
          className={isBookmarked ? styles.starred : ''}
          pressed={isBookmarked}
          onClick={() => void bookmarksController.toggle(path)}
        />
        <IconButton icon={Trash2} label="Delete" onClick={() => list.askToDelete(note)} />
      </div>
    </li>
  )
}

/** The layout of all themes without one of their own. */
export function SectionedList({ list }: { list: LifecycleList }) {
  const bookmarks = appStore((state) => state.bookmarks)
  const color = lifecycleBucketColor(list.bucket)
  return groupLifecycleNotes(list.bucket, list.notes, { bookmarks, empty: list.empty }).map(({ key, title, notes }) => (
    <section key={key} aria-label={title} style={{ '--tint': color } as CSSProperties}>
      <h3 className={`caption ${styles.heading}`}>
        <Dot tint={color} />
        {title}
        <span className="number">{notes.length}</span>
      </h3>
      <ul>
        {notes.map((note) => (
          <LifecycleRow key={note.path} note={note} list={list} />
        ))}
      </ul>
    </section>
  ))
}
