import { useEffect, useState } from 'react'
import { dailyNotesController } from '#core/daily-notes/index.ts'
import { relativeAgeLabel, taskProgressOf, useClock, type TaskProgress } from '#core/lib/index.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { Button, Card, fileKindStyle, Icon, SectionHead } from '#core/ui/index.ts'
import { useVaultHolds } from '#core/vault/index.ts'
import { appStore, dashboardController, navigationController, useActivePath } from '#core/workspace/index.ts'
import { isNoteLikePath, noteBaseName } from '#shared/paths/index.ts'
import styles from './recent-activity.module.css'
import { usePhoneRowActions } from './phone-row-actions.tsx'
import { changeTimeOf, useRecentNotes } from './recent-notes.ts'

const RECENT_ACTIVITY_LIMIT = isNativeMobile() ? 3 : 6

function useTaskProgress(notes: readonly NoteRecord[] | null): ReadonlyMap<string, TaskProgress> {
  const [progress, setProgress] = useState<ReadonlyMap<string, TaskProgress>>(new Map())
  useEffect(() => {
    if (!notes?.length) return
    let isWanted = true
    dailyNotesController.readContentMap(notes.map(({ path }) => path)).then(
      (texts) => {
        const found = Object.entries(texts).map(([path, text]) => [path, taskProgressOf(text)] as const)
        if (isWanted) setProgress(new Map(found.flatMap(([path, of]) => (of ? [[path, of]] : []))))
      },
      (error: unknown) => console.warn('[RecentActivity] could not read the notes', error),
    )
    return () => {
      isWanted = false
    }
  }, [notes])
  return progress
}

function ProgressPill({ checked, total }: TaskProgress) {
  const percent = Math.round((checked / total) * 100)
  return (
    <span
      className={`${styles.pill} ${percent === 100 ? styles.done : ''}`}
      role="img"
      aria-label={`${checked} of ${total} tasks done`}
    >
      <span className="number">
        {checked}/{total}
      </span>
      <span className="progress">
        <i style={{ width: `${percent}%` }} />
      </span>
    </span>
  )
}

function Age({ time, modified }: { time: number; modified: Date }) {
  const age = useClock(() => relativeAgeLabel(time))
  return <time dateTime={modified.toISOString()}>{age}</time>
}

function openActiveNotes() {
  dashboardController.activeNotesOpenedFromToday('recent_activity_header')
  navigationController.setCurrentView('lifecycle:active')
}

function openNote(path: string) {
  dashboardController.recentActivityOpened()
  notesController.open(path, 'read', false, 'dashboard_v2_recent')
}

function NoNotes() {
  const holdsNotes = useVaultHolds(
    appStore((state) => state.vaultPath),
    isNoteLikePath,
  )
  return <p>{holdsNotes === false ? 'No notes yet. Create one to get started.' : 'Loading your notes...'}</p>
}

/** The notes changed last. */
export default function RecentActivity() {
  const notes = useRecentNotes(RECENT_ACTIVITY_LIMIT)
  const progress = useTaskProgress(notes)
  const activePath = useActivePath()
  const { rowProps, sheet, fact, tools } = usePhoneRowActions((notes ?? []).map(({ path }) => path))
  return (
    <section aria-label="Recently open">
      <SectionHead title="Recently open" fact={fact}>
        {tools ?? (
          <Button kind="plain" onClick={openActiveNotes}>
            Go to active notes <span className="arrow">→</span>
          </Button>
        )}
      </SectionHead>
      <Card className={styles.card}>
        {notes?.length === 0 && <NoNotes />}
        {notes?.map((note) => {
          const { path, modified } = note
          const time = changeTimeOf(note)
          const tasks = progress.get(path)
          return (
            <button
              key={path}
              type="button"
              className="row"
              aria-current={path === activePath || undefined}
              {...rowProps(path, () => openNote(path))}
              onContextMenu={(event) => event.preventDefault()}
            >
              <Icon of={fileKindStyle(path).Icon} />
              <span className="cut">{noteBaseName(path)}</span>
              {tasks && <ProgressPill {...tasks} />}
              {time !== null && <Age time={time} modified={modified} />}
            </button>
          )
        })}
      </Card>
      {sheet}
    </section>
  )
}
