import { Trash2, Zap } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import type { NoteRecord } from '#core/note-files/index.ts'
import { fileKindStyle, Icon, IconButton } from '#core/ui/index.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { CheckedPart } from '../list-tools.tsx'
import { daysSinceCreated, formatDaysAgo } from '../note-age.ts'
import { SelectionCheckbox } from '../selection-checkbox.tsx'
import type { LifecycleList } from '../use-lifecycle-list.ts'
import { paperAgeClass, paperTilt, stickyLook } from './paper-look.ts'
import styles from './themes.module.css'
import { useFadingNotes } from './use-fading-notes.ts'

interface NoteOnDeskProps {
  note: NoteRecord
  place: number
  isLeaving: boolean
  list: LifecycleList
}

interface SheetProps extends NoteOnDeskProps {
  className: string
  tilt: number
  /** Additional buttons in the corners. */
  corner?: ReactNode
  children: ReactNode
}

function Sheet({ note, place, isLeaving, list, className, tilt, corner, children }: SheetProps) {
  const { path } = note
  const name = withoutNoteSuffix(note.name)
  const isSelected = list.selected.has(path)
  return (
    <li
      className={`${styles.sheet} ${className} ${list.activating === path ? styles.waking : ''}`}
      data-selected={isSelected || undefined}
      inert={isLeaving}
      style={{ '--tilt': `${tilt}deg`, '--place': place } as CSSProperties}
    >
      <button type="button" className={styles.face} onClick={(event) => list.press(path, event)}>
        {children}
      </button>
      <span className={`${styles.mark} ${list.selected.size ? styles.stays : ''}`}>
        <SelectionCheckbox
          label={`Select ${name}`}
          selected={isSelected}
          onToggle={(event) => list.select(path, event)}
        />
      </span>
      <IconButton small icon={Trash2} label="Delete" className={styles.delete} onClick={() => list.askToDelete(note)} />
      {corner}
    </li>
  )
}

function StickyNote(props: NoteOnDeskProps) {
  const { note, place, list } = props
  const { tilt, color } = stickyLook(place)
  const days = daysSinceCreated(note)
  return (
    <Sheet
      {...props}
      tilt={tilt}
      className={`${styles['sticky-note']} ${styles[color]}`}
      corner={
        <IconButton
          small
          icon={Zap}
          label="Activate"
          className={styles.activate}
          onClick={() => void list.activate(note.path)}
        />
      }
    >
      <span className={styles.name}>{withoutNoteSuffix(note.name)}</span>
      <small className="number">{days ? `${days}d` : 'Today'}</small>
    </Sheet>
  )
}

function PaperCard(props: NoteOnDeskProps) {
  const { note, place, list } = props
  const days = daysSinceCreated(note)
  const tasks = list.progress.get(note.path)
  const kind = fileKindStyle(note.path)
  const age = list.bucket === 'idle' ? 'paper-age-4' : paperAgeClass(days)
  return (
    <Sheet {...props} tilt={paperTilt(place)} className={`${styles['paper-card']} ${styles[age]}`}>
      <span className={styles.kind} style={{ color: kind.color, background: kind.bg }}>
        <Icon of={kind.Icon} />
      </span>
      <span className={styles.name}>{withoutNoteSuffix(note.name)}</span>
      <small className="number">
        {formatDaysAgo(days)}
        {tasks && (
          <span>
            {tasks.checked}/{tasks.total}
            <CheckedPart {...tasks} />
          </span>
        )}
      </small>
    </Sheet>
  )
}

/** Sticky notes for what was captured, sheets of paper for the rest. */
export function DeskList({ list }: { list: LifecycleList }) {
  const isInbox = list.bucket === 'inbox'
  const Item = isInbox ? StickyNote : PaperCard
  const entries = useFadingNotes(list.notes)
  return (
    <ul className={isInbox ? styles.stickies : styles.papers}>
      {entries.map((entry) => (
        <Item key={entry.note.path} {...entry} list={list} />
      ))}
    </ul>
  )
}
