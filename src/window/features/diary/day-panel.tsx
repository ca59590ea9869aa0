import { Lock, PenLine } from 'lucide-react'
import { useEffect, useState } from 'react'
import { dailyNotesController, type DailyNoteEntry } from '#core/daily-notes/index.ts'
import { Button, Card, EmptyState } from '#core/ui/index.ts'
import { MoodMark, NoteCounts } from './day-rows.tsx'
import { fullDayOf, type DiaryDay } from './diary-week.ts'
import styles from './diary.module.css'

interface CalendarProps {
  days: readonly DiaryDay[]
  selected: string | null
  onSelect(iso: string): void
  onCreate(day: DiaryDay): void
}

/** The text of a note; undefined while it is read, null when that failed. */
function useText(entry: DailyNoteEntry): string | null | undefined {
  const [read, setRead] = useState<{ entry: DailyNoteEntry; text: string | null }>()
  useEffect(() => {
    let isWanted = true
    void dailyNotesController.show(entry.path).then((answer) => {
      if (isWanted) setRead({ entry, text: answer.success ? answer.content : null })
    })
    return () => {
      isWanted = false
    }
  }, [entry])
  return read?.entry === entry ? read.text : undefined
}

function NotePanel({ day, entry }: { day: DiaryDay; entry: DailyNoteEntry }) {
  const text = useText(entry)
  return (
    <Card className={styles.panel}>
      <header className={styles.line}>
        <MoodMark entry={entry} />
        <h2>{fullDayOf(day)}</h2>
        <NoteCounts entry={entry} />
        <Button kind="plain" icon={PenLine} onClick={() => dailyNotesController.openFromDiary(entry.path)}>
          Open in editor
        </Button>
      </header>
      {text === undefined ? (
        <p className={styles.waiting}>Loading...</p>
      ) : (
        // The panel can scroll, so it needs the focus for the keyboard.
        <div className={styles.text} role="region" aria-label="Note" tabIndex={0}>
          {text || entry.preview}
        </div>
      )}
    </Card>
  )
}

export function DiaryCalendar({ days, selected, onSelect, onCreate }: CalendarProps) {
  const day = days.find(({ iso }) => iso === selected)
  return (
    <>
      <div className={styles.cells} role="group" aria-label="Days of the week">
        {days.map((cell) => (
          <button
            key={cell.iso}
            type="button"
            className={cell.isToday ? styles.today : ''}
            aria-pressed={cell.iso === selected}
            aria-current={cell.isToday ? 'date' : undefined}
            onClick={() => onSelect(cell.iso)}
          >
            <small>{cell.dayShort}</small> <b className="number">{cell.dayNum}</b>
            <span className="hidden">
              , {fullDayOf(cell)}
              {(cell.entry ?? cell.lockedPath) && ', has note'}
            </span>
            <i hidden={!cell.entry && !cell.lockedPath} />
          </button>
        ))}
      </div>
      {!day && <p className={styles.waiting}>Select a day to view its note</p>}
      {day?.entry && <NotePanel key={day.iso} day={day} entry={day.entry} />}
      {day && !day.entry && day.lockedPath && (
        <EmptyState icon={Lock} title={`The note for ${fullDayOf(day)} is protected`}>
          <Button onClick={() => dailyNotesController.openFromDiary(day.lockedPath!)}>Open</Button>
        </EmptyState>
      )}
      {day && !day.entry && !day.lockedPath && (
        <EmptyState icon={PenLine} title={`No note for ${fullDayOf(day)}`}>
          Start writing to capture your thoughts
          <Button onClick={() => onCreate(day)}>Create note</Button>
        </EmptyState>
      )}
    </>
  )
}
