import { CalendarDays, Clock, FileText, Repeat, Timer } from 'lucide-react'
import { useState } from 'react'
import {
  longDayLabel,
  plannerController,
  resolveBlockType,
  type PlannerBlockType,
  type RecurringSeries,
} from '#core/planner/index.ts'
import { isNativeMobile } from '#core/platform/platform.ts'
import { IconButton, useBeforeLeaving } from '#core/ui/index.ts'
import { StatusPip } from '#features/tasks/index.ts'
import { Attached } from './attached.tsx'
import {
  CardLine,
  CardTools,
  kindStyle,
  leaveOnEnter,
  readTimes,
  TimeRange,
  TypeChoice,
  type Times,
} from './card-parts.tsx'
import type { BlockCalendarLink, OnCardChanged } from './card-target.ts'
import styles from './cards.module.css'
import { useChanges } from './changes.ts'
import { DeleteButtons } from './delete-buttons.tsx'
import * as changes from './item-changes.ts'
import { JoinButton } from './join-button.tsx'
import { RepeatPicker } from './repeat-picker.tsx'
import { CalendarNote, SeriesNote } from './repeat-notes.tsx'
import { useTimeText } from './time-field.tsx'

export interface ExistingItemProps {
  target: changes.Item
  types: readonly PlannerBlockType[]
  onClose(): void
  onChanged: OnCardChanged
  onEditTypes(): void
  series: readonly RecurringSeries[]
  onEditSeries(seriesId: string, date: string): void
  /** For blocks only. */
  link: BlockCalendarLink | null
}

/** A block or a day of a series. What is changed here is written at once. */
export function ExistingItem(props: ExistingItemProps) {
  const { target, types, link, onClose, onEditTypes } = props
  const { change, act, isBusy } = useChanges(target, props.onChanged)
  const block = target.kind === 'block' ? target.block : null
  const seriesOnly = target.kind === 'occurrence' && target.seriesOnly === true
  const item = target.kind === 'block' ? { ...target.block, date: target.date } : target.occurrence
  const { type, title: shownTitle } = resolveBlockType(item.title, item.tag, types)
  const done = block?.done ?? false
  const savedRule = target.kind === 'occurrence' ? (target.series.block.fields.repeat ?? null) : null

  // What is being typed or was just chosen; null shows what the note says.
  const [title, setTitle] = useState<string | null>(null)
  const [times, setTimes] = useState<Times | null>(null)
  const [rule, setRule] = useState<{ value: string | null } | null>(null)
  const timeText = useTimeText()
  const shownTimes = times ?? { start: timeText(item.start), end: timeText(item.end) }

  async function commitTitle() {
    const text = title?.trim()
    if (text && text !== shownTitle) await change((now) => changes.retitle(now, text, types))
    setTitle((typed) => (typed === title ? null : typed))
  }
  useBeforeLeaving(title !== null, commitTitle)
  async function commitTimes() {
    const range = times && readTimes(times)
    if (range && (range.start !== item.start || range.end !== item.end))
      await change((now) => changes.setTimes(now, range))
    setTimes((typed) => (typed === times || !range ? null : typed))
  }
  async function chooseRule(value: string | null) {
    const chosen = { value }
    setRule(chosen)
    await change((now) => changes.setRepeat(now, value))
    setRule((latest) => (latest === chosen ? null : latest))
  }
  const leave = (work: () => unknown) => () => {
    void work()
    onClose()
  }

  return (
    <div className={styles.item} style={kindStyle(type)}>
      <CardTools onClose={onClose}>
        {link?.event?.event.conferenceUrl && !link.missing && (
          <JoinButton label="Join the call" url={link.event.event.conferenceUrl} />
        )}
        {!isNativeMobile() && (
          <IconButton
            icon={Timer}
            label="Start a Pomodoro for this"
            onClick={leave(() => plannerController.startFocus(shownTitle))}
          />
        )}
        {target.kind === 'block' && (
          <IconButton
            icon={FileText}
            label="Open daily log"
            onClick={leave(() => plannerController.openDailyNote(target.path))}
          />
        )}
        <DeleteButtons
          key={block?.raw}
          kind={block ? 'block' : seriesOnly ? 'series' : 'day'}
          onDelete={(whole) => void act((now) => changes.remove(now, whole))}
        />
      </CardTools>
      <div className={`${styles.line} ${styles.head}`}>
        {seriesOnly ? (
          <span />
        ) : (
          <StatusPip
            status={done ? 'done' : 'open'}
            aria-label={done ? 'Mark not done' : 'Mark done'}
            aria-disabled={isBusy}
            onClick={() => void act(changes.toggleDone)}
          />
        )}
        <textarea
          rows={1}
          className={`${styles.title} ${done ? styles.done : ''}`}
          aria-label="Block title"
          placeholder="Add title"
          dir="auto"
          readOnly={link !== null}
          value={title ?? shownTitle}
          onChange={(event) => setTitle(event.target.value)}
          onBlur={() => void commitTitle()}
          onKeyDown={leaveOnEnter}
        />
      </div>
      <CardLine icon={Clock}>
        <div className={styles.flow}>
          <span className={styles.date}>{seriesOnly ? 'Every day it repeats' : longDayLabel(item.date)}</span>
          <TimeRange
            times={shownTimes}
            disabled={link !== null}
            onChange={setTimes}
            onLeave={() => void commitTimes()}
          />
        </div>
      </CardLine>
      <CardLine icon={link ? CalendarDays : Repeat}>
        {link ? (
          <CalendarNote missing={link.missing} busy={isBusy} onUnlink={() => void act(changes.unlink)} />
        ) : block?.fields.series ? (
          <SeriesNote
            series={props.series.find(({ id }) => id === block.fields.series)}
            onEdit={(id) => props.onEditSeries(id, item.date)}
          />
        ) : (
          <RepeatPicker
            date={item.date}
            value={rule ? rule.value : savedRule}
            onChange={(value) => void chooseRule(value)}
          />
        )}
        {target.kind === 'occurrence' && !seriesOnly && (
          <p className="hint">Changes here apply to every day it repeats.</p>
        )}
      </CardLine>
      <TypeChoice
        types={types}
        chosen={type?.id ?? null}
        busy={isBusy}
        onChoose={(id) => void act((now) => changes.setType(now, id, types))}
        onEditTypes={onEditTypes}
      />
      {!seriesOnly && (
        <Attached
          target={target}
          busy={isBusy}
          onAttach={(kind) => void act((now) => changes.attach(now, kind))}
          onOpen={(open) => leave(open)()}
        />
      )}
    </div>
  )
}
