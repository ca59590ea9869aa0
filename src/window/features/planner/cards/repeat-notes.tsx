import { describeRecurrenceRule, type RecurringSeries } from '#core/planner/index.ts'
import { lowerFirst } from '../planner-view.ts'
import styles from './cards.module.css'

interface SeriesNoteProps {
  /** Undefined if the series has been deleted. */
  series: RecurringSeries | undefined
  onEdit(seriesId: string): void
}

/** Shown on a day of a series that was changed by itself. */
export const SeriesNote = ({ series, onEdit }: SeriesNoteProps) =>
  series ? (
    <p className={styles.note}>
      Repeats {lowerFirst(describeRecurrenceRule(series.rule))}
      <span className="hint">
        Changes here apply to this day only.{' '}
        <button type="button" className={styles.link} onClick={() => onEdit(series.id)}>
          Edit all days
        </button>
      </span>
    </p>
  ) : (
    <p className={`hint ${styles.note}`}>Was part of a repeating block that no longer exists.</p>
  )

interface CalendarNoteProps {
  missing: boolean
  busy: boolean
  onUnlink(): void
}

/** On a block that follows an event of the calendar. */
export const CalendarNote = ({ missing, busy, onUnlink }: CalendarNoteProps) => (
  <p className={styles.note}>
    {missing ? 'No longer on your Google Calendar' : 'From Google Calendar'}
    <span className="hint">
      {missing
        ? 'Cancelled, declined or moved to another week. Your notes stay here. '
        : 'Its time and title follow the calendar. '}
      <button type="button" className={styles.link} aria-disabled={busy} onClick={onUnlink}>
        Unlink
      </button>
    </span>
  </p>
)
