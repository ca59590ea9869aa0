import { CalendarDays, Clock, Repeat } from 'lucide-react'
import { useState } from 'react'
import { endsBy, longDayLabel, type RecurringSeries } from '#core/planner/index.ts'
import { isLeftForNow, leaveOnEnter, useBeforeLeaving } from '#core/ui/index.ts'
import { CardLine, readTimes, TimeRange, useTypedRange, type Range, type Times } from './card-parts.tsx'
import type { BlockCalendarLink } from './card-target.ts'
import styles from './cards.module.css'
import type { Item } from './item-changes.ts'
import { RepeatPicker } from './repeat-picker.tsx'
import { CalendarNote, SeriesNote } from './repeat-notes.tsx'

// Each field shows what is typed or chosen in it until that has been written, and then what the note says.

interface ItemTitleProps {
  title: string
  isDone: boolean
  isReadOnly: boolean
  onChange(title: string): Promise<unknown>
}

export function ItemTitle({ title, isDone, isReadOnly, onChange }: ItemTitleProps) {
  const [typed, setTyped] = useState<string | null>(null)
  async function commit() {
    const text = typed?.trim()
    if (text && text !== title) await onChange(text)
    setTyped((latest) => (latest === typed ? null : latest))
  }
  useBeforeLeaving(typed !== null, commit)
  return (
    <textarea
      rows={1}
      className={`${styles.title} ${isDone ? styles.done : ''}`}
      aria-label="Block title"
      placeholder="Add title"
      dir="auto"
      readOnly={isReadOnly}
      value={typed ?? title}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={(event) => isLeftForNow(event) || void commit()}
      onKeyDown={leaveOnEnter}
    />
  )
}

interface ItemTimesProps {
  /** None for a series as a whole. */
  date: string | null
  range: Range
  isReadOnly: boolean
  onChange(range: Range): Promise<unknown>
}

export function ItemTimes({ date, range, isReadOnly, onChange }: ItemTimesProps) {
  const [typed, setTyped] = useState<Partial<Times>>({})
  const times = useTypedRange(range, typed)
  async function commit() {
    const next = typed.start || typed.end ? readTimes(times) : null
    if (next && (next.start !== range.start || next.end !== range.end)) await onChange(next)
    // Leaving a field has written its time anew.
    const isSame = (latest: Partial<Times>) =>
      latest.start?.minutes === typed.start?.minutes && latest.end?.minutes === typed.end?.minutes
    setTyped((latest) => (isSame(latest) || !next ? {} : latest))
  }
  return (
    <CardLine icon={Clock}>
      <div className={styles.flow}>
        <span className={styles.date}>{date === null ? 'Every day it repeats' : longDayLabel(date)}</span>
        <TimeRange
          times={times}
          disabled={isReadOnly}
          onChange={(changed) => setTyped((latest) => ({ ...latest, ...changed }))}
          onLeave={() => void commit()}
        />
      </div>
    </CardLine>
  )
}

interface ItemRepeatProps {
  item: Item
  date: string
  series: readonly RecurringSeries[]
  link: BlockCalendarLink | null
  isBusy: boolean
  onChange(rule: string | null): Promise<unknown>
  onUnlink(): void
  onEditSeries(seriesId: string, date: string): void
}

/** How the item repeats, or what it follows instead of a rule of its own. */
export function ItemRepeat(props: ItemRepeatProps) {
  const { item, date, link, onChange } = props
  const [chosen, setChosen] = useState<{ rule: string | null } | null>(null)
  async function choose(rule: string | null) {
    const choice = { rule }
    setChosen(choice)
    await onChange(rule)
    setChosen((latest) => (latest === choice ? null : latest))
  }
  if (link)
    return (
      <CardLine icon={CalendarDays}>
        <CalendarNote missing={link.missing} busy={props.isBusy} onUnlink={props.onUnlink} />
      </CardLine>
    )
  const seriesId = item.kind === 'block' && item.block.fields.series
  if (seriesId)
    return (
      <CardLine icon={Repeat}>
        <SeriesNote
          series={props.series.find(({ id }) => id === seriesId)}
          onEdit={(id) => props.onEditSeries(id, date)}
        />
      </CardLine>
    )
  const repeats = item.kind === 'occurrence' && !endsBy(item.series, date)
  const saved = repeats ? (item.series.block.fields.repeat ?? null) : null
  return (
    <CardLine icon={Repeat}>
      <RepeatPicker date={date} value={chosen ? chosen.rule : saved} onChange={(rule) => void choose(rule)} />
      {item.kind === 'occurrence' && !item.seriesOnly && (
        <p className="hint">Changes here apply to every day it repeats.</p>
      )}
    </CardLine>
  )
}
