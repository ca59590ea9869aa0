import { Tag, X } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import type { PlannerBlockType } from '#core/planner/index.ts'
import { TimeField, useTypedTime, type TypedTime } from '#core/planner/time-field.tsx'
import { Dot, Icon, IconButton, isLeftForNow, leaveOnEnter, moveAlong, type IconShape } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { END_OF_DAY } from '#shared/markdown/index.ts'
import styles from './cards.module.css'

/** The colour of a block's type, as the style sheets expect it. */
export const kindStyle = (type: PlannerBlockType | null | undefined): CSSProperties | undefined =>
  type ? ({ '--kind': type.color } as CSSProperties) : undefined

/** The buttons at the top of a card. */
export const CardTools = ({ onClose, children }: { onClose(): void; children?: ReactNode }) => (
  <div className={styles.tools}>
    {children}
    <IconButton icon={X} label="Close" onClick={onClose} />
  </div>
)

interface CardLineProps {
  icon?: IconShape
  /** The first line, with the title. */
  head?: boolean
  apart?: boolean
  children: ReactNode
}

export const CardLine = ({ icon, head, apart, children }: CardLineProps) => (
  <div className={`${styles.line} ${head ? styles.head : ''} ${apart ? styles.apart : ''}`}>
    {icon ? <Icon of={icon} /> : <span />}
    <div>{children}</div>
  </div>
)

export interface Times {
  start: TypedTime
  end: TypedTime
}

/** Returns null and shows a message if the times can't be read or the end is not after the start. */
export function readTimes(times: Times): { start: number; end: number } | null {
  const [start, end] = [times.start.minutes, times.end.minutes]
  if (start !== null && end !== null && end > start) return { start, end }
  const isRead = start !== null && end !== null
  uiController.showToast(isRead ? 'End time needs to be after the start' : 'Write times like 09:30', 'warning')
  return null
}

export interface Range {
  start: number
  end: number
}

/**
 * Returns a range as it is being typed. A start that is put after the end takes the end along, until the user types
 * another end.
 */
export function useTypedRange({ start, end }: Range, typed: Partial<Times>): Times {
  const timeOf = useTypedTime()
  const from = typed.start?.minutes ?? start
  const to = from < end ? end : Math.min(END_OF_DAY, from + end - start)
  return { start: typed.start ?? timeOf(start), end: typed.end ?? timeOf(to) }
}

interface TimeRangeProps {
  times: Times
  labels?: readonly [start: string, end: string]
  disabled?: boolean
  onChange(typed: Partial<Times>): void
  /** Called when both fields are left: halfway, a later start would be after the old end. */
  onLeave?(): void
}

const LABELS = ['Start time', 'End time'] as const

export const TimeRange = ({ times, labels = LABELS, disabled, onChange, onLeave }: TimeRangeProps) => {
  const field = (name: keyof Times, label: string) => (
    <TimeField
      label={label}
      value={times[name]}
      start={name === 'end' ? times.start.minutes : undefined}
      disabled={disabled}
      onChange={(value) => value.text !== times[name].text && onChange({ [name]: value })}
    />
  )
  return (
    <span
      className={styles.range}
      onBlur={(event) => !event.currentTarget.contains(event.relatedTarget) && !isLeftForNow(event) && onLeave?.()}
      onKeyDown={(event) => onLeave && leaveOnEnter(event)}
    >
      {field('start', labels[0])}
      <span className="hint">to</span>
      {field('end', labels[1])}
    </span>
  )
}

interface TypeChoiceProps {
  types: readonly PlannerBlockType[]
  chosen: string | null
  busy?: boolean
  /** Called with null when the user presses the chosen type again. */
  onChoose(id: string | null): void
  onEditTypes(): void
}

export const TypeChoice = ({ types, chosen, busy, onChoose, onEditTypes }: TypeChoiceProps) => (
  <CardLine icon={Tag} apart>
    <div className={styles.flow}>
      <div className={styles.flow} role="radiogroup" aria-label="Type" onKeyDown={(event) => moveAlong(event)}>
        {types.map((type, at) => (
          <button
            key={type.id}
            type="button"
            role="radio"
            className="chip"
            aria-checked={type.id === chosen}
            aria-disabled={busy}
            tabIndex={type.id === chosen || (at === 0 && !types.some(({ id }) => id === chosen)) ? 0 : -1}
            style={kindStyle(type)}
            onClick={() => onChoose(type.id === chosen ? null : type.id)}
          >
            <Dot tint="var(--tone)" />
            {type.name}
          </button>
        ))}
      </div>
      <button type="button" className={styles.quiet} onClick={onEditTypes}>
        Edit types and colours
      </button>
    </div>
  </CardLine>
)
