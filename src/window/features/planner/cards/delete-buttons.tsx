import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Icon } from '#core/ui/index.ts'
import styles from './cards.module.css'

interface DeleteButtonsProps {
  kind: 'block' | 'day' | 'series'
  /** How many lines of notes are deleted with the block or the whole series. */
  lines: number
  onDelete(whole: boolean): void
}

/** Deleting takes two clicks, and a double click counts as one. After the first one, the focus stays on the button. */
export function DeleteButtons({ kind, lines, onDelete }: DeleteButtonsProps) {
  const [isArmed, setArmed] = useState(false)
  const isDay = kind === 'day'
  const rest = kind === 'block' ? 'Delete block' : 'Delete'
  const along = lines ? ` with ${lines} ${lines === 1 ? 'line' : 'lines'}` : ''
  const series = `Whole series${along}`
  const armed = { block: `Delete${along}?`, day: 'This day', series }[kind]
  return (
    <>
      {isArmed && isDay && (
        <button type="button" className={`button danger ${styles.armed}`} onClick={() => onDelete(true)}>
          {series}
        </button>
      )}
      <button
        type="button"
        className={isArmed ? `button danger ${styles.armed}` : 'icon-button'}
        aria-label={isArmed ? (kind === 'block' ? `Click again to delete${along}` : undefined) : rest}
        data-tip={isArmed ? (kind === 'block' ? `Click again to delete${along}` : undefined) : 'Delete'}
        onClick={() => (isArmed ? onDelete(!isDay) : setArmed(true))}
      >
        {isArmed ? armed : <Icon of={Trash2} />}
      </button>
    </>
  )
}
