import { Check, FileText, Repeat, X } from 'lucide-react'
import { useEffect, useMemo, useState, type ReactNode } from 'react'
import { dailyNotesController, protectedDailyNotes } from '#core/daily-notes/index.ts'
import { notesController } from '#core/notes/index.ts'
import {
  formatPlannerTime,
  longDayLabel,
  plannerController,
  resolveBlockType,
  type PlannerBlockType,
  type PlannerDay,
  type PlannerTimeFormat,
  type SeriesOccurrence,
  type TimeBlock,
} from '#core/planner/index.ts'
import type { Spot } from '#core/ui/parts/place.ts'
import { tasksController, tasksFinishedAround, tasksStore } from '#core/tasks/index.ts'
import { Button, Dot, Icon, IconButton, Modal, Row } from '#core/ui/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import { notePreviewLines, PROTECTED_DAY, rectOf, showPlannerError } from '../planner-view.ts'
import { notesOfDate, plannedEntries, tasksFinishedOn, taskTitle, type PlannedEntry } from './day-summary.ts'
import styles from './day-panel.module.css'

export interface PlannerDayPanelProps {
  date: string
  /** As the grid shows it. */
  day: PlannerDay
  /** Of this date. */
  occurrences: readonly SeriesOccurrence[]
  types: readonly PlannerBlockType[]
  timeFormat: PlannerTimeFormat
  onClose(): void
  onOpenBlock(date: string, path: string, block: TimeBlock, anchor: Spot): void
  onOpenOccurrence(occurrence: SeriesOccurrence, anchor: Spot): void
}

/** Returns the first lines of a note, or null while the note is being read. */
function usePreview(path: string | null): string[] | null {
  const [read, setRead] = useState<{ path: string; lines: string[] } | null>(null)
  useEffect(() => {
    if (!path) return
    let isShown = true
    void dailyNotesController
      .readNote(path)
      .catch(() => null)
      .then((text) => isShown && setRead({ path, lines: text === null ? [] : notePreviewLines(text) }))
    return () => {
      isShown = false
    }
  }, [path])
  return read?.path === path ? read.lines : null
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h3 className="caption">{title}</h3>
    {children}
  </section>
)

/** One day at a glance: what is planned, written, touched and done. */
export function PlannerDayPanel(props: PlannerDayPanelProps) {
  const { date, day, occurrences, types, timeFormat, onClose } = props
  const notes = appStore((state) => state.notes)
  const lockedPath = appStore(protectedDailyNotes).get(date)
  const logPath = day.path ?? lockedPath
  const tasks = tasksStore((state) => state.tasks)
  useEffect(() => void tasksController.loadPart(tasksFinishedAround(date)), [date])
  const touched = useMemo(() => notesOfDate(notes, date, day.path), [notes, date, day.path])
  const finished = useMemo(() => tasksFinishedOn(tasks.values(), date), [tasks, date])
  const preview = usePreview(day.path)
  const planned = plannedEntries(day, occurrences)

  function openPlanned({ block, occurrence }: PlannedEntry, button: HTMLElement) {
    if (occurrence) props.onOpenOccurrence(occurrence, rectOf(button))
    else if (block && day.path) props.onOpenBlock(date, day.path, block, rectOf(button))
  }
  async function openLog() {
    const daily = logPath
      ? { success: true as const, path: logPath }
      : await dailyNotesController.ensureDate(date, { isForLists: false })
    if (!daily.success) return showPlannerError(new Error(daily.error || 'Could not create the daily note'))
    plannerController.openDailyNote(daily.path)
    onClose()
  }

  return (
    <Modal givesWay noBackdrop label={`Your day, ${longDayLabel(date)}`} className={styles.panel} onClose={onClose}>
      <header>
        <div>
          <p className="hint">Your day</p>
          <h2>{longDayLabel(date)}</h2>
        </div>
        <IconButton icon={X} label="Close" onClick={onClose} />
      </header>
      <Section title="Planned">
        {planned.map((entry) => {
          const { type, title } = resolveBlockType(entry.title, entry.tag, types)
          return (
            <button
              key={entry.key}
              type="button"
              className={`row ${entry.done ? styles.done : ''}`}
              onClick={(event) => openPlanned(entry, event.currentTarget)}
            >
              <time className="number">{formatPlannerTime(entry.start, timeFormat)}</time>
              <span style={{ '--kind': type?.color ?? 'var(--accent)' } as React.CSSProperties}>
                <Dot tint="var(--tone)" />
              </span>
              <span className="cut">{title}</span>
              {entry.occurrence && (
                <span className="end" role="img" aria-label="Repeats">
                  <Icon of={Repeat} />
                </span>
              )}
              {entry.done && (
                <span className="end">
                  <Icon of={Check} />
                </span>
              )}
            </button>
          )
        })}
        {lockedPath && <p className="hint">{PROTECTED_DAY}</p>}
        {!planned.length && !lockedPath && <p className="hint">Nothing blocked. Drag on the day to plan it.</p>}
      </Section>
      <Section title="Daily log">
        {preview?.map((line, at) => (
          <p key={at} dir="auto">
            {line}
          </p>
        ))}
        {!preview?.length && !lockedPath && (
          <p className="hint">{day.path ? 'Nothing written yet.' : 'No log for this day yet.'}</p>
        )}
        <Button icon={FileText} onClick={() => void openLog()}>
          {logPath ? 'Open daily log' : 'Start this daily log'}
        </Button>
      </Section>
      <Section title="Notes you worked on">
        {touched.map(({ path }) => (
          <Row
            key={path}
            icon={FileText}
            onClick={() => {
              notesController.open(path, 'read', true, 'planner')
              onClose()
            }}
          >
            {noteBaseName(path)}
          </Row>
        ))}
        {!touched.length && <p className="hint">None.</p>}
      </Section>
      <Section title="Tasks you finished">
        {finished.map((task) => (
          <p key={task.id} className={styles.task}>
            <Icon of={Check} />
            <span className="cut">{taskTitle(task)}</span>
          </p>
        ))}
        {!finished.length && <p className="hint">None.</p>}
      </Section>
    </Modal>
  )
}
