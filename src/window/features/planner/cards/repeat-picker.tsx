import { useState } from 'react'
import {
  describeRecurrenceRule,
  formatRecurrenceRule,
  parseRecurrenceRule,
  suggestRecurrenceRules,
  weekdayName,
} from '#core/planner/index.ts'
import { Select } from '#core/ui/index.ts'
import { parseLocalDate } from '#shared/paths/index.ts'
import { WEEKDAY_LETTERS } from '../planner-view.ts'
import styles from './cards.module.css'

interface RepeatPickerProps {
  date: string
  /** A rule's text; null when the item doesn't repeat. */
  value: string | null
  disabled?: boolean
  onChange(rule: string | null): void
}

const NEVER = ''
const CUSTOM = 'custom'

/** The rules that suit a date, and any days of the week. */
export function RepeatPicker({ date, value, disabled, onChange }: RepeatPickerProps) {
  const suggestions = suggestRecurrenceRules(date)
  const isSuggested = suggestions.some((suggestion) => suggestion.value === value)
  const [isCustom, setCustom] = useState(value !== null && !isSuggested)
  const rule = value === null ? null : parseRecurrenceRule(value)
  const days = rule?.kind === 'weekly' ? rule.days : [parseLocalDate(date).getDay()]
  const emitDays = (chosen: number[]) => onChange(formatRecurrenceRule({ kind: 'weekly', days: chosen }))

  function choose(choice: string) {
    setCustom(choice === CUSTOM)
    if (choice === CUSTOM) emitDays(days)
    else onChange(choice === NEVER ? null : choice)
  }
  function toggle(day: number) {
    const others = days.filter((other) => other !== day)
    const next = others.length < days.length ? others : [...days, day].toSorted((a, b) => a - b)
    if (next.length) emitDays(next)
  }

  return (
    <>
      <Select
        label="Repeat"
        disabled={disabled}
        value={isCustom ? CUSTOM : (value ?? NEVER)}
        onChange={choose}
        choices={[
          { value: NEVER, label: 'Does not repeat' },
          ...suggestions,
          ...(rule && !isSuggested && !isCustom ? [{ value: value!, label: describeRecurrenceRule(rule) }] : []),
          { value: CUSTOM, label: 'Custom days...' },
        ]}
      />
      {isCustom && (
        <div className={styles.days} role="group" aria-label="Repeat on">
          {WEEKDAY_LETTERS.map((letter, day) => (
            <button
              key={day}
              type="button"
              aria-label={weekdayName(day)}
              aria-pressed={days.includes(day)}
              disabled={disabled}
              onClick={() => toggle(day)}
            >
              {letter}
            </button>
          ))}
        </div>
      )}
    </>
  )
}
