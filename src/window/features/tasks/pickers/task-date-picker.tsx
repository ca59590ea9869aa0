import { dateFormat } from '#core/language/index.ts'
import { useState } from 'react'
import { Popover } from '#core/ui/index.ts'
import { parseLocalDate, todayDateString } from '#shared/paths/index.ts'
import { MONDAY_WEEKDAY_LETTERS, monthCells, quickDays } from './quick-days.ts'
import styles from './task-date-picker.module.css'

export interface TaskDatePickerProps {
  /** A date key. */
  value: string | null
  /** Days with tasks. */
  highlightDates?: ReadonlySet<string>
  /** The user may want no date, or only clear it. */
  onChange(date: string | null, isSomeday?: boolean): void
  /** Offers days beyond this month. */
  onOtherDay?(): void
  /** The element that opened it. */
  anchor: HTMLElement
  /** Aligns its end with that of the anchor. */
  atEnd?: boolean
  onClose(): void
}

const monthOfYear = dateFormat({ month: 'long', year: 'numeric' })
const fullDay = dateFormat({ dateStyle: 'full' })

export function TaskDatePicker({
  value,
  highlightDates,
  onChange,
  onOtherDay,
  anchor,
  atEnd,
  onClose,
}: TaskDatePickerProps) {
  const [today] = useState(todayDateString)
  const [quick] = useState(() => quickDays())
  const monthName = monthOfYear(parseLocalDate(today))
  const choose = (date: string | null, isSomeday?: boolean) => {
    onChange(date, isSomeday)
    onClose()
  }
  return (
    <Popover opener={anchor} label="Pick a date" atEnd={atEnd} className={styles.picker} onClose={onClose}>
      {quick.map(({ label, date, note }) => (
        <button
          key={label}
          type="button"
          className="menu-item"
          aria-pressed={date === value}
          data-first={date === value || undefined}
          onClick={() => choose(date)}
        >
          {label}
          <span className="hint">{note}</span>
        </button>
      ))}
      <div className={styles.month}>
        <b>{monthName.toLocaleLowerCase()}</b>
        {MONDAY_WEEKDAY_LETTERS.map((letter, column) => (
          <span key={column} aria-hidden>
            {letter}
          </span>
        ))}
        {monthCells(today).map((date, cell) =>
          date ? (
            <button
              key={date}
              type="button"
              aria-pressed={date === value}
              data-first={date === value || undefined}
              aria-current={date === today ? 'date' : undefined}
              aria-label={fullDay(parseLocalDate(date))}
              data-busy={highlightDates?.has(date) || undefined}
              onClick={() => choose(date)}
            >
              {Number(date.slice(8))}
            </button>
          ) : (
            <i key={cell} />
          ),
        )}
      </div>
      {onOtherDay && (
        <button
          type="button"
          className="menu-item"
          onClick={() => {
            onOtherDay()
            onClose()
          }}
        >
          Another day...
        </button>
      )}
      <button type="button" className="menu-item" onClick={() => choose(null, true)}>
        Someday · Inbox
        <span className="hint">no date</span>
      </button>
      {value && (
        <button type="button" className="menu-item" onClick={() => choose(null)}>
          Clear
        </button>
      )}
    </Popover>
  )
}
