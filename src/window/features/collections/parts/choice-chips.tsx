import { moveAlong } from '#core/ui/index.ts'
import styles from './parts.module.css'

interface ChoiceChipsProps {
  label: string
  options: readonly string[]
  chosen: string | null | undefined
  onChoose(option: string): void
}

/** The options of a field, one of which can be chosen. */
export function ChoiceChips({ label, options, chosen, onChoose }: ChoiceChipsProps) {
  const reached = chosen && options.includes(chosen) ? chosen : options[0]
  return (
    <div className={styles.choices} role="radiogroup" aria-label={label} onKeyDown={(event) => moveAlong(event)}>
      {options.map((option) => (
        <button
          key={option}
          type="button"
          role="radio"
          aria-checked={option === chosen}
          tabIndex={option === reached ? 0 : -1}
          onClick={() => onChoose(option)}
        >
          {option}
        </button>
      ))}
    </div>
  )
}
