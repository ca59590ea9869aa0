import type { CSSProperties } from 'react'
import styles from './messages.module.css'

/** The mark of the assistant. */
export const AskBrainOrb = ({ size = 36, thinking = false }: { size?: number; thinking?: boolean }) => (
  <i
    className={`${styles.orb} ${thinking ? styles.thinks : ''}`}
    style={{ '--orb': `${size}px` } as CSSProperties}
    aria-hidden
  />
)
