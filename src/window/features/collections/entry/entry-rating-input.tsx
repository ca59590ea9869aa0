import { useState, type KeyboardEvent, type MouseEvent } from 'react'
import { ratingMax, type CollectionField } from '#core/collections/index.ts'
import { RatingStar } from '../parts/collection-stars.tsx'
import parts from '../parts/parts.module.css'
import styles from './entry.module.css'

const isRightToLeft = () => document.documentElement.dir === 'rtl'

interface EntryRatingInputProps {
  field: CollectionField
  value: number | null
  onSave(value: number | null): void
}

/** Stars that are clicked, or set with the arrow keys. */
export function EntryRatingInput({ field, value, onSave }: EntryRatingInputProps) {
  const [pointed, setPointed] = useState<number | null>(null)
  const max = ratingMax(field)
  const step = field.halves ? 0.5 : 1
  const shown = pointed ?? value ?? 0

  /** The first half of a star is half a star. */
  function ratingAt({ currentTarget, clientX }: MouseEvent, before: number): number {
    const { left, width } = currentTarget.getBoundingClientRect()
    const isFirstHalf = clientX < left + width / 2 !== isRightToLeft()
    return Math.min(max, before + (field.halves && isFirstHalf ? 0.5 : 1))
  }

  function onKeyDown(event: KeyboardEvent) {
    const [more, less] = isRightToLeft() ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
    const rating = value ?? 0
    if (event.key === more || event.key === 'ArrowUp') onSave(Math.min(max, rating + step))
    else if (event.key === less || event.key === 'ArrowDown') onSave(Math.max(0, rating - step) || null)
    else return
    event.preventDefault()
  }

  return (
    <>
      <span
        className={`${parts.stars} ${styles.stars}`}
        role="slider"
        tabIndex={0}
        aria-label={field.label}
        aria-valuemin={0}
        aria-valuemax={max}
        aria-valuenow={value ?? 0}
        aria-valuetext={value === null ? 'Not rated' : `${value} out of ${max}`}
        onKeyDown={onKeyDown}
        onPointerLeave={() => setPointed(null)}
      >
        {Array.from({ length: Math.ceil(max) }, (_, before) => (
          <span
            key={before}
            onPointerMove={(event) => setPointed(ratingAt(event, before))}
            onClick={(event) => {
              const rating = ratingAt(event, before)
              onSave(rating === value ? null : rating)
            }}
          >
            <RatingStar part={shown - before} />
          </span>
        ))}
      </span>
      <span className={`number ${styles.unit}`}>{value === null ? 'Not rated' : `${value}/${max}`}</span>
    </>
  )
}
