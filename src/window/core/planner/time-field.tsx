import { useRef } from 'react'
import { isLeftForNow, TextField } from '../ui/index.ts'
import { formatPlannerTime, readTime, usePlannerTimeFormat } from './planner-times.ts'
import styles from './time-field.module.css'

const DAY = 1440
const STEP = 15

/** What stands in a time field, and the minutes after midnight that it means: null if it is empty or no time. */
export interface TypedTime {
  text: string
  minutes: number | null
}

/** Writes times as the planner's grid does. */
export function useTypedTime(): (minutes: number | null) => TypedTime {
  const format = usePlannerTimeFormat()
  return (minutes) => ({ text: minutes === null ? '' : formatPlannerTime(minutes, format), minutes })
}

interface TimeFieldProps {
  label: string
  value: TypedTime
  /** For the field of an end: the start, if there is one yet. */
  start?: number | null
  disabled?: boolean
  onChange(value: TypedTime): void
}

/** The arrow keys go to the next quarter of an hour. */
export function TimeField({ label, value, start, disabled, onChange }: TimeFieldProps) {
  const timeOf = useTypedTime()
  const format = usePlannerTimeFormat()
  /** The time before the user typed another one. */
  const old = useRef(value.minutes)
  const isLookingAway = useRef(false)
  const { minutes } = value
  return (
    <TextField
      className={styles.time}
      label={label}
      value={value.text}
      disabled={disabled}
      dir="ltr"
      maxLength={10}
      onChange={(text) => onChange({ text, minutes: readTime(text, format, { old: old.current, start }) })}
      onFocus={(event) => {
        if (isLookingAway.current) return void (isLookingAway.current = false)
        old.current = minutes ?? old.current
        event.currentTarget.select()
      }}
      onBlur={(event) => {
        isLookingAway.current = isLeftForNow(event)
        if (!isLookingAway.current && minutes !== null) onChange(timeOf(minutes))
      }}
      onKeyDown={(event) => {
        const step = { ArrowUp: STEP, ArrowDown: -STEP }[event.key]
        if (!step || minutes === null) return
        event.preventDefault()
        const next = step > 0 ? Math.floor(minutes / STEP) : Math.ceil(minutes / STEP)
        onChange(timeOf(Math.max(0, Math.min(next * STEP + step, DAY))))
      }}
    />
  )
}
