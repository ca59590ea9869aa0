import { dateFormat } from '#core/language/index.ts'
import { ChevronLeft, ChevronRight, X } from 'lucide-react'
import { useEffect, useRef, useState, type FormEvent, type KeyboardEvent } from 'react'
import { dailyNotesByDate, dailyNotesController } from '#core/daily-notes/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { Button, IconButton, Popover } from '#core/ui/index.ts'
import { addDaysToDate, localDateKey, parseLocalDate, todayDateString } from '#shared/paths/index.ts'
import styles from './daily-notes.module.css'

const DAY_STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }

const longMonth = dateFormat({ month: 'long', year: 'numeric' })
const longDay = dateFormat({ weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' })
const narrowWeekday = dateFormat({ weekday: 'narrow' })
/** The first of January 2024 was a Monday. */
const weekdays = () => Array.from({ length: 7 }, (_, day) => narrowWeekday(new Date(2024, 0, 1 + day)))

type Dates = Readonly<Record<string, string>>

/** Which days have a note: undefined while that is read, null when it could not be. */
function useDates() {
  const days = appStore(dailyNotesByDate)
  settingsStore(dailyNotesByDate)
  const [attempt, setAttempt] = useState(0)
  const [loaded, setLoaded] = useState<{ days: object; attempt: number; dates: Dates | null }>()
  useEffect(() => {
    let isWanted = true
    void dailyNotesController
      .calendarDates()
      .catch((error) => {
        console.error('[DailyNoteCalendar] the daily notes could not be read:', error)
        return null
      })
      .then((dates) => isWanted && setLoaded({ days, attempt, dates }))
    return () => {
      isWanted = false
    }
  }, [days, attempt])
  const isCurrent = loaded?.days === days && loaded.attempt === attempt
  return { dates: isCurrent ? loaded.dates : undefined, reload: () => setAttempt(attempt + 1) }
}

interface MonthProps {
  /** The first day of the month. */
  month: string
  dates: Dates | null | undefined
  selected: string
  /** The only day that the Tab key reaches. */
  reachable: string
  /** Takes the focus each time it is given anew. */
  focused: { date: string }
  isOpening: boolean
  onFocus(date: string): void
  onOpen(date: string): void
}

function Month({ month, dates, selected, reachable, focused, isOpening, onFocus, onOpen }: MonthProps) {
  const first = parseLocalDate(month)
  const count = new Date(first.getFullYear(), first.getMonth() + 1, 0).getDate()
  const today = todayDateString()
  const grid = useRef<HTMLDivElement>(null)
  const isLoaded = Boolean(dates)
  useEffect(() => {
    if (isLoaded) grid.current?.querySelector<HTMLElement>(`[data-date="${focused.date}"]`)?.focus()
  }, [isLoaded, focused])

  function move(event: KeyboardEvent) {
    const sideways = /Left|Right/.test(event.key) && document.documentElement.dir === 'rtl' ? -1 : 1
    const step = DAY_STEPS[event.key]
    if (!step) return
    event.preventDefault()
    onFocus(addDaysToDate(reachable, step * sideways))
  }

  const noteState = (date: string) => {
    if (!dates) return 'availability unknown'
    return dates[date] ? 'has note' : 'no note, create daily note'
  }
  return (
    <div className={styles.days} role="group" aria-label="Choose a day" ref={grid} onKeyDown={move}>
      {weekdays().map((name, day) => (
        <small key={day} aria-hidden>
          {name}
        </small>
      ))}
      {Array.from({ length: count }, (_, at) => {
        const date = addDaysToDate(month, at)
        const day = parseLocalDate(date)
        return (
          <button
            key={date}
            type="button"
            // The empty cells before the first day.
            style={at ? undefined : { gridColumnStart: ((day.getDay() + 6) % 7) + 1 }}
            data-date={date}
            data-has-note={Boolean(dates?.[date])}
            aria-label={`${longDay(day)}, ${noteState(date)}`}
            aria-pressed={date === selected}
            aria-current={date === today ? 'date' : undefined}
            aria-disabled={isOpening}
            disabled={!dates}
            tabIndex={date === reachable ? 0 : -1}
            onClick={() => onOpen(date)}
          >
            {at + 1}
          </button>
        )
      })}
    </div>
  )
}

interface CalendarPopoverProps {
  opener: HTMLElement
  /** The day of the note that is shown. */
  selected: string
  /** A day was opened. */
  onNavigate(): void
  onClose(): void
}

const monthOf = (date: string) => `${date.slice(0, 8)}01`

export default function CalendarPopover({ opener, selected, onNavigate, onClose }: CalendarPopoverProps) {
  const { dates, reload } = useDates()
  const [focused, setFocused] = useState({ date: selected })
  const [month, setMonth] = useState(monthOf(selected))
  const [jump, setJump] = useState(selected)
  const [isOpening, setOpening] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  const error =
    dates === null
      ? 'Could not load your daily notes.'
      : hasFailed
        ? 'Could not open this daily note. Please try again.'
        : null

  function focus(date: string) {
    setFocused({ date })
    setMonth(monthOf(date))
  }

  function turn(months: number) {
    const first = parseLocalDate(month)
    const next = localDateKey(new Date(first.getFullYear(), first.getMonth() + months, 1))
    setMonth(next)
  }

  async function open(date: string) {
    if (isOpening || !dates) return
    setOpening(true)
    setFailed(false)
    const result = await dailyNotesController.openDate(date).catch((failure) => {
      console.error('[DailyNoteCalendar] the day could not be opened:', failure)
      return null
    })
    setOpening(false)
    if (!result?.success) return setFailed(true)
    onNavigate()
    onClose()
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    if (jump) void open(jump)
  }

  const count = Object.keys(dates ?? {}).filter((date) => date.startsWith(month.slice(0, 8))).length
  const status = dates ? `${count} ${count === 1 ? 'day' : 'days'} with notes this month` : 'Loading your notes...'
  // The Tab key needs one day of the month that is shown.
  const reachable = monthOf(focused.date) === month ? focused.date : month
  return (
    <Popover opener={opener} label="Daily notes" centered onClose={onClose}>
      <div className={styles.calendar}>
        <header>
          <div>
            <h2>Daily notes</h2>
            <p role="status">{dates === null ? 'Note availability unavailable' : status}</p>
          </div>
          <IconButton icon={X} label="Close calendar" onClick={onClose} />
        </header>
        <div className={styles.month}>
          <IconButton icon={ChevronLeft} label="Previous month" turns data-repeats onClick={() => turn(-1)} />
          <b aria-live="polite">{longMonth(parseLocalDate(month))}</b>
          <IconButton icon={ChevronRight} label="Next month" turns data-repeats onClick={() => turn(1)} />
        </div>
        <Month
          month={month}
          dates={dates}
          selected={selected}
          reachable={reachable}
          focused={focused}
          isOpening={isOpening}
          onFocus={focus}
          onOpen={(date) => void open(date)}
        />
        <div className={styles.legend}>
          <span data-has-note>Has note</span>
          <span>No note yet</span>
          <Button kind="plain" onClick={() => focus(todayDateString())}>
            Today
          </Button>
        </div>
        <form onSubmit={submit}>
          <label>
            Jump to date
            <span className="field">
              <input type="date" required value={jump} onChange={(event) => setJump(event.target.value)} />
            </span>
          </label>
          <Button type="submit" disabled={isOpening || !dates || !jump}>
            Open
          </Button>
        </form>
        {error ? (
          <div className={styles.error}>
            <p role="alert">{error}</p>
            <Button
              kind="plain"
              onClick={() => {
                setFailed(false)
                reload()
              }}
            >
              Reload calendar
            </Button>
          </div>
        ) : (
          <p className={styles.hint}>Choose an empty day to start a note.</p>
        )}
      </div>
    </Popover>
  )
}
