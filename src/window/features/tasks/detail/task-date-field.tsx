import { X } from 'lucide-react'
import { IconButton, useDraft } from '#core/ui/index.ts'
import styles from './task-detail.module.css'

export interface TaskDateFieldProps {
  label: string
  /** A date key. */
  value: string | null
  hint?: string
  onChange(date: string | null): void
}

/** A line of the detail panel's list. */
export function TaskDateField({ label, value, hint, onChange }: TaskDateFieldProps) {
  const draft = useDraft(value ?? '', (date) => onChange(date || null))
  return (
    <>
      <dt>{label}</dt>
      <dd>
        <label className="field">
          <input
            type="date"
            aria-label={label}
            className={draft.value ? '' : styles.unset}
            max="9999-12-31"
            {...draft}
          />
          {value && <IconButton icon={X} label={`Clear ${label.toLowerCase()}`} onClick={() => onChange(null)} />}
        </label>
        {hint && <p className="hint">{hint}</p>}
      </dd>
    </>
  )
}
