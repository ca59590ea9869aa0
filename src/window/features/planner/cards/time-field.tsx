import { TextField } from '#core/ui/index.ts'
import { formatPlannerTime, parseHHMM, usePlannerTimeFormat } from '#core/planner/index.ts'
import { PLANNER_SNAP_MINUTES as STEP } from '../planner-view.ts'
import styles from './cards.module.css'

const DAY = 1440

/** The minutes after midnight; null for what is no time of a day. "9.30", "930", "9" and "9:30pm" are times, too. */
export function readTime(text: string): number | null {
  const [, hours, minutes = '00', half] = /^(\d{1,2})(?:[:.]?(\d\d))?\s*(?:([ap])m?)?$/i.exec(text.trim()) ?? []
  if (!hours || (half && !(Number(hours) >= 1 && Number(hours) <= 12))) return null
  const hour = half ? (Number(hours) % 12) + (half.toLowerCase() === 'p' ? 12 : 0) : Number(hours)
  return parseHHMM(`${String(hour).padStart(2, '0')}:${minutes}`)
}

/** Midnight ends the day. */
export const readEndTime = (text: string): number | null => (readTime(text) === 0 ? DAY : readTime(text))

/** Writes times as the planner's grid does. */
export function useTimeText(): (minutes: number) => string {
  const format = usePlannerTimeFormat()
  return (minutes) => formatPlannerTime(minutes, format)
}

interface TimeFieldProps {
  label: string
  value: string
  isEnd?: boolean
  disabled?: boolean
  onChange(value: string): void
}

/** The arrow keys go to the next quarter of an hour. */
export function TimeField({ label, value, isEnd, disabled, onChange }: TimeFieldProps) {
  const textOf = useTimeText()
  const minutes = isEnd ? readEndTime(value) : readTime(value)
  return (
    <TextField
      className={styles.time}
      label={label}
      value={value}
      disabled={disabled}
      dir="ltr"
      maxLength={8}
      onChange={onChange}
      onFocus={(event) => event.currentTarget.select()}
      onBlur={() => minutes !== null && onChange(textOf(minutes))}
      onKeyDown={(event) => {
        const step = { ArrowUp: STEP, ArrowDown: -STEP }[event.key]
        if (!step || minutes === null) return
        event.preventDefault()
        const next = step > 0 ? Math.floor(minutes / STEP) : Math.ceil(minutes / STEP)
        onChange(textOf(Math.max(0, Math.min(next * STEP + step, DAY))))
      }}
    />
  )
}
