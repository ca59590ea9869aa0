import { TextField } from '#core/ui/index.ts'
import { parseHHMM } from '#core/planner/index.ts'
import { formatBlockTime } from '#shared/markdown/index.ts'
import { PLANNER_SNAP_MINUTES as STEP } from '../planner-view.ts'
import styles from './cards.module.css'

const DAY = 1440

/** "9.30", "930" and "9" are times, too. */
function completeTime(text: string): string {
  const parts = /^\s*(\d{1,2})(?:[:.]?(\d\d))?\s*$/.exec(text)
  return parts ? `${parts[1]!.padStart(2, '0')}:${parts[2] ?? '00'}` : text
}

/** The minutes after midnight; null for what is no time of a day. */
export const readTime = (text: string): number | null => parseHHMM(completeTime(text))

interface TimeFieldProps {
  label: string
  value: string
  disabled?: boolean
  onChange(value: string): void
}

/** Always in 24 hours, as in the note. The arrow keys go to the next quarter of an hour. */
export const TimeField = ({ label, value, disabled, onChange }: TimeFieldProps) => (
  <TextField
    className={styles.time}
    label={label}
    value={value}
    disabled={disabled}
    inputMode="numeric"
    dir="ltr"
    maxLength={5}
    onChange={onChange}
    onFocus={(event) => event.currentTarget.select()}
    onBlur={() => onChange(completeTime(value))}
    onKeyDown={(event) => {
      const step = { ArrowUp: STEP, ArrowDown: -STEP }[event.key]
      const minutes = readTime(value)
      if (!step || minutes === null) return
      event.preventDefault()
      const next = step > 0 ? Math.floor(minutes / STEP) : Math.ceil(minutes / STEP)
      onChange(formatBlockTime(Math.max(0, Math.min(next * STEP + step, DAY))))
    }}
  />
)
