import type { ReactNode } from 'react'
import styles from './screens.module.css'

/** A field under its visible name. The field has its own accessible name. */
export const LabeledField = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className={styles.labeled}>
    <span aria-hidden>{label}</span>
    {children}
  </div>
)
