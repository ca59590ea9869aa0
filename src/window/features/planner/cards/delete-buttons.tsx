import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Icon, isSecondPress } from '#core/ui/index.ts'
import styles from './cards.module.css'

interface DeleteButtonsProps {
  kind: 'block' | 'day' | 'series'
  onDelete(whole: boolean): void
}

/** Deleting takes two clicks, and a double click counts as one. After the first one, the focus stays on the button. */
export function DeleteButtons({ kind, onDelete }: DeleteButtonsProps) {
  const [isArmed, setArmed] = useState(false)
  const isDay = kind === 'day'
  const rest = kind === 'block' ? 'Delete block' : 'Delete'
  const armed = { block: 'Delete?', day: 'This day', series: 'Whole series' }[kind]
  return (
    <>
      {isArmed && isDay && (
        <button type="button" className={`button danger ${styles.armed}`} onClick={() => onDelete(true)}>
          Whole series
        </button>
      )}
      <button
        type="button"
        className={isArmed ? `button danger ${styles.armed}` : 'icon-button'}
        aria-label={isArmed ? (kind === 'block' ? 'Click again to delete' : undefined) : rest}
        data-tip={isArmed ? (kind === 'block' ? 'Click again to delete' : undefined) : 'Delete'}
        onClick={(event) => isSecondPress(event) || (isArmed ? onDelete(!isDay) : setArmed(true))}
      >
        {isArmed ? armed : <Icon of={Trash2} />}
      </button>
    </>
  )
}
