import { Star } from 'lucide-react'
import type { CSSProperties } from 'react'
import { Icon } from '#core/ui/index.ts'
import styles from './parts.module.css'

/** Shows one star: a full one if `part` is at least 1, half of one from 0.5. */
export const RatingStar = ({ part }: { part: number }) => (
  <>
    {part < 1 && <Icon of={Star} />}
    {part >= 0.5 && <Icon of={Star} className={`${styles.on} ${part < 1 ? styles.half : ''}`} />}
  </>
)

/** A rating as five stars. */
export function CollectionStars({ value, max = 5, size }: { value: number | null; max?: number; size?: number }) {
  if (value === null) return null
  const stars = (value / max) * 5
  return (
    <span
      className={styles.stars}
      role="img"
      aria-label={`${value} out of ${max}`}
      style={size ? ({ '--star': `${size}px` } as CSSProperties) : undefined}
    >
      {[0, 1, 2, 3, 4].map((before) => (
        <span key={before}>
          <RatingStar part={stars - before} />
        </span>
      ))}
    </span>
  )
}
