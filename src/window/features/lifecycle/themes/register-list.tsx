import type { CSSProperties, ReactNode } from 'react'
import type { TaskProgress } from '#core/lib/index.ts'
import type { LifecycleOverride, NoteRecord } from '#core/note-files/index.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { daysSinceCreated } from '../note-age.ts'
import type { LifecycleList } from '../use-lifecycle-list.ts'
import styles from './themes.module.css'
import { useFadingNotes } from './use-fading-notes.ts'

export type RegisterTheme = 'terminal' | 'arcade' | 'blueprint'

interface Line {
  bucket: LifecycleOverride
  /** From 1. */
  rank: number
  name: string
  days: number
  tasks?: TaskProgress
}

interface Register {
  /** Selected, and not. */
  marks: readonly [string, string]
  deleteLabel: string
  head(bucket: LifecycleOverride, count: number): ReactNode
  lineClass(bucket: LifecycleOverride): string
  line(line: Line): ReactNode
}

const STATUS = {
  inbox: { word: 'PENDING', look: 'blueprint-status-inbox' },
  active: { word: 'IN REV', look: 'blueprint-status-active' },
  idle: { word: 'FILED', look: 'blueprint-status-filed' },
}
const TERMINAL_ENTRIES = {
  inbox: 'terminal-inbox-entry',
  active: 'terminal-ls-entry',
  idle: 'terminal-archive-entry',
}

const inBrackets = (tasks?: TaskProgress) => tasks && `[${tasks.checked}/${tasks.total}]`

const REGISTERS: Record<RegisterTheme, Register> = {
  terminal: {
    marks: ['●', '○'],
    deleteLabel: 'rm',
    head: (bucket, count) => (
      <>
        <h3>$ ls -la ./{bucket}/</h3>
        <p>total {count}</p>
      </>
    ),
    lineClass: (bucket) => TERMINAL_ENTRIES[bucket],
    line: ({ name, days, tasks }) => (
      <>
        <span className={styles.rights}>-rw-r--r--</span>
        <span className={styles.age}>{days}d</span>
        <b className={tasks ? styles.hasTasks : ''}>{name}.md</b>
        <span className={styles.tasks}>{inBrackets(tasks)}</span>
      </>
    ),
  },
  arcade: {
    marks: ['▣', '▢'],
    deleteLabel: 'DEL',
    head: (bucket) => <h3>LEVEL SELECT - {bucket.toUpperCase()}</h3>,
    lineClass: () => 'arcade-ls-entry',
    line: ({ rank, name, days, tasks }) => (
      <>
        <span className={styles.rank}>{String(rank).padStart(2, '0')}</span>
        <b>{name}</b>
        <span className={styles.age}>{days}D</span>
        <span className={styles.tasks}>{tasks && `${tasks.checked}/${tasks.total}`}</span>
      </>
    ),
  },
  blueprint: {
    marks: ['■', '□'],
    deleteLabel: 'DEL',
    head: (bucket, count) => (
      <>
        <h3>{bucket.toUpperCase()} DRAWINGS</h3>
        <p>{count}</p>
      </>
    ),
    lineClass: () => 'blueprint-drawing-entry',
    line: ({ bucket, rank, name, days, tasks }) => (
      <>
        <span className={styles.rank}>DWG-{String(rank).padStart(3, '0')}</span>
        <b>{name}</b>
        <span className={`${styles.status} ${styles[STATUS[bucket].look]}`}>{STATUS[bucket].word}</span>
        <span className={styles.age}>{days}d</span>
        <span className={styles.tasks}>{inBrackets(tasks)}</span>
      </>
    ),
  },
}

interface RegisterLineProps {
  note: NoteRecord
  place: number
  isLeaving: boolean
  list: LifecycleList
  register: Register
}

function RegisterLine({ note, place, isLeaving, list, register }: RegisterLineProps) {
  const { bucket, selected, progress } = list
  const { path } = note
  const name = withoutNoteSuffix(note.name)
  const isSelected = selected.has(path)
  const line = { bucket, rank: place + 1, name, days: daysSinceCreated(note), tasks: progress.get(path) }
  return (
    <li
      className={`${styles.line} ${styles[register.lineClass(bucket)]}`}
      data-selected={isSelected || undefined}
      inert={isLeaving}
      style={{ '--place': place } as CSSProperties}
    >
      <button
        type="button"
        role="checkbox"
        aria-checked={isSelected}
        aria-label={`Select ${name}`}
        className={`${styles.mark} ${selected.size ? styles.stays : ''}`}
        onClick={(event) => list.select(path, event)}
      >
        {register.marks[isSelected ? 0 : 1]}
      </button>
      <button type="button" className={`${styles.words} number`} onClick={(event) => list.press(path, event)}>
        {register.line(line)}
      </button>
      <button
        type="button"
        aria-label={`Delete ${name}`}
        className={styles.delete}
        onClick={() => list.askToDelete(note)}
      >
        {register.deleteLabel}
      </button>
    </li>
  )
}

/** Shows one line for each note, in the style of the theme: as a file, a level or a drawing. */
export function RegisterList({ list, theme }: { list: LifecycleList; theme: RegisterTheme }) {
  const register = REGISTERS[theme]
  const entries = useFadingNotes(list.notes)
  return (
    <section className={`${styles.panel} ${styles[theme]}`}>
      <header>{register.head(list.bucket, list.notes.length)}</header>
      <ul>
        {entries.map((entry) => (
          <RegisterLine key={entry.note.path} {...entry} list={list} register={register} />
        ))}
      </ul>
    </section>
  )
}
